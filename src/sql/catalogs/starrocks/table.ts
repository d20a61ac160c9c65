/** The table functions of StarRocks. */
import type { FunctionEntry } from "../format.ts";

export const tableFunctions: readonly FunctionEntry[] = [
  {
    name: "GENERATE_SERIES",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
  {
    name: "FILES",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
  {
    name: "UNNEST",
    signature: "",
    description: "",
    example: "",
    snippet: "",
    docPath: "array-functions/unnest",
  },
  {
    name: "UNNEST_BITMAP",
    signature: "",
    description: "",
    example: "",
    snippet: "",
    docPath: "bitmap-functions/unnest_bitmap",
  },
  {
    name: "JSON_EACH",
    signature: "",
    description: "",
    example: "",
    snippet: "",
    docPath: "json-functions/json_each",
  },
  {
    name: "SUBDIVIDE_BITMAP",
    signature: "",
    description: "",
    example: "",
    snippet: "",
    docPath: "bitmap-functions/subdivide_bitmap",
  },
];
