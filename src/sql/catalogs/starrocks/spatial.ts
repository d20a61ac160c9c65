/** The spatial functions of StarRocks. */
import type { FunctionEntry } from "../format.ts";

export const spatialFunctions: readonly FunctionEntry[] = [
  {
    name: "ST_POINT",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
  {
    name: "ST_ASTEXT",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
  {
    name: "ST_CIRCLE",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
  {
    name: "ST_CONTAINS",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
  {
    name: "ST_DISTANCE_SPHERE",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
  {
    name: "ST_GEOMETRYFROMTEXT",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
  {
    name: "ST_LINEFROMTEXT",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
  {
    name: "ST_POLYGON",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
  {
    name: "ST_X",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
  {
    name: "ST_Y",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
];
