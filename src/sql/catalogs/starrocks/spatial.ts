/** The spatial functions of StarRocks. */
import type { FunctionEntry } from "../format.ts";

/**
 * Holds the StarRocks entries for building shapes, measuring them and writing them out.
 * Coordinates go longitude first throughout: ST_POINT(10, 60) has 10 as its ST_X and 60 as its
 * ST_Y, and swapping them names another place. Shapes are GEOMETRY values, so examples that build
 * one wrap it in ST_ASTEXT to show readable text. The three functions that read WKT have quotes
 * around their stop, and a polygon's ring must end at the point where it began, as 0 0 does here.
 * ST_DISTANCE_SPHERE takes four numbers rather than two points. In ST_CONTAINS the order matters:
 * the outer shape comes first.
 */
export const spatialFunctions: readonly FunctionEntry[] = [
  {
    name: "ST_POINT",
    signature: "ST_POINT(x, y) -> GEOMETRY",
    description: "Builds a point on the earth from its longitude and latitude.",
    example: "SELECT ST_ASTEXT(ST_POINT(10.75, 59.91));",
    snippet: "ST_POINT($1, $2)$0",
  },
  {
    name: "ST_ASTEXT",
    signature: "ST_ASTEXT(geo) -> VARCHAR",
    description: "Writes a shape as well-known text (WKT).",
    example: "SELECT ST_ASTEXT(ST_POINT(10, 60)); -- POINT (10 60)",
    snippet: "ST_ASTEXT($1)$0",
  },
  {
    name: "ST_CIRCLE",
    signature: "ST_CIRCLE(lng, lat, radius) -> GEOMETRY",
    description: "Builds a circle on the earth around a point, with a radius in meters.",
    example: "SELECT ST_ASTEXT(ST_CIRCLE(10.75, 59.91, 1000));",
    snippet: "ST_CIRCLE($1, $2, $3)$0",
  },
  {
    name: "ST_CONTAINS",
    signature: "ST_CONTAINS(shape1, shape2) -> BOOLEAN",
    description: "Tells whether the first shape wholly includes the second.",
    example: "SELECT ST_CONTAINS(ST_CIRCLE(10, 60, 1000), ST_POINT(10, 60)); -- 1",
    snippet: "ST_CONTAINS($1, $2)$0",
  },
  {
    name: "ST_DISTANCE_SPHERE",
    signature: "ST_DISTANCE_SPHERE(lng1, lat1, lng2, lat2) -> DOUBLE",
    description:
      "Returns the distance in meters between two points on the earth, taken as a sphere.",
    example: "SELECT ST_DISTANCE_SPHERE(10.75, 59.91, 13.40, 52.52);",
    snippet: "ST_DISTANCE_SPHERE($1, $2, $3, $4)$0",
  },
  {
    name: "ST_GEOMETRYFROMTEXT",
    signature: "ST_GEOMETRYFROMTEXT(wkt) -> GEOMETRY",
    description: "Builds a shape of any kind from well-known text (WKT).",
    example: "SELECT ST_ASTEXT(ST_GEOMETRYFROMTEXT('POINT (1 2)'));",
    snippet: "ST_GEOMETRYFROMTEXT('$1')$0",
  },
  {
    name: "ST_LINEFROMTEXT",
    signature: "ST_LINEFROMTEXT(wkt) -> GEOMETRY",
    description: "Builds a line from well-known text (WKT).",
    example: "SELECT ST_ASTEXT(ST_LINEFROMTEXT('LINESTRING (0 0, 1 1)'));",
    snippet: "ST_LINEFROMTEXT('$1')$0",
  },
  {
    name: "ST_POLYGON",
    signature: "ST_POLYGON(wkt) -> GEOMETRY",
    description: "Builds a polygon from well-known text (WKT).",
    example: "SELECT ST_ASTEXT(ST_POLYGON('POLYGON ((0 0, 2 0, 2 2, 0 2, 0 0))'));",
    snippet: "ST_POLYGON('$1')$0",
  },
  {
    name: "ST_X",
    signature: "ST_X(point) -> DOUBLE",
    description: "Returns the longitude of a point.",
    example: "SELECT ST_X(ST_POINT(10, 60)); -- 10",
    snippet: "ST_X($1)$0",
  },
  {
    name: "ST_Y",
    signature: "ST_Y(point) -> DOUBLE",
    description: "Returns the latitude of a point.",
    example: "SELECT ST_Y(ST_POINT(10, 60)); -- 60",
    snippet: "ST_Y($1)$0",
  },
];
