/** The geography functions of Google BigQuery. */
import type { FunctionEntry } from "../format.ts";

/**
 * Describes the geography functions as data, the ST_ names first and the S2_ names last.
 * Coordinates put longitude before latitude, in WKT as in ST_GEOGPOINT. Many examples share a
 * square from 0 0 to 2 2, whose ring repeats its first point to close, and the point 1 1 inside
 * it, so ST_CONTAINS is true and ST_TOUCHES false. Snippets leave out optional arguments but keep
 * the required name tolerance_meters, and ST_CLUSTERDBSCAN needs its OVER clause. Distances are in
 * meters: in the ST_DWITHIN example 0.001 degrees of latitude are about 111 meters, within the
 * limit of 500.
 */
export const geographyFunctions: readonly FunctionEntry[] = [
  {
    name: "ST_ANGLE",
    signature: "ST_ANGLE(point_1, point_2, point_3) -> FLOAT64",
    description:
      "Returns the clockwise angle in radians at the second point, from the line to the first point to the line to the third.",
    example: "SELECT ST_ANGLE(ST_GEOGPOINT(1, 0), ST_GEOGPOINT(0, 0), ST_GEOGPOINT(0, 1))",
    snippet: "ST_ANGLE($1, $2, $3)$0",
  },
  {
    name: "ST_AREA",
    signature: "ST_AREA(geography[, use_spheroid]) -> FLOAT64",
    description: "Returns the area of the polygons in square meters, counting other shapes as 0.",
    example: "SELECT ST_AREA(ST_GEOGFROMTEXT('POLYGON((0 0, 2 0, 2 2, 0 2, 0 0))'))",
    snippet: "ST_AREA($1)$0",
  },
  {
    name: "ST_ASBINARY",
    signature: "ST_ASBINARY(geography) -> BYTES",
    description: "Writes a geography as well-known binary (WKB).",
    example: "SELECT ST_ASBINARY(ST_GEOGPOINT(1, 1))",
    snippet: "ST_ASBINARY($1)$0",
  },
  {
    name: "ST_ASGEOJSON",
    signature: "ST_ASGEOJSON(geography) -> STRING",
    description: "Writes a geography as a GeoJSON geometry.",
    example: "SELECT ST_ASGEOJSON(ST_GEOGPOINT(1, 1))",
    snippet: "ST_ASGEOJSON($1)$0",
  },
  {
    name: "ST_ASTEXT",
    signature: "ST_ASTEXT(geography) -> STRING",
    description: "Writes a geography as well-known text (WKT).",
    example: "SELECT ST_ASTEXT(ST_GEOGPOINT(1, 1))",
    snippet: "ST_ASTEXT($1)$0",
  },
  {
    name: "ST_AZIMUTH",
    signature: "ST_AZIMUTH(point_1, point_2) -> FLOAT64",
    description:
      "Returns the bearing from the first point to the second in radians, clockwise from north.",
    example: "SELECT ST_AZIMUTH(ST_GEOGPOINT(1, 0), ST_GEOGPOINT(1, 1)); -- 0",
    snippet: "ST_AZIMUTH($1, $2)$0",
  },
  {
    name: "ST_BOUNDARY",
    signature: "ST_BOUNDARY(geography) -> GEOGRAPHY",
    description:
      "Returns the rings of the polygons and the end points of the lines of a geography.",
    example: "SELECT ST_BOUNDARY(ST_GEOGFROMTEXT('POLYGON((0 0, 2 0, 2 2, 0 2, 0 0))'))",
    snippet: "ST_BOUNDARY($1)$0",
  },
  {
    name: "ST_BOUNDINGBOX",
    signature:
      "ST_BOUNDINGBOX(geography) -> STRUCT<xmin FLOAT64, ymin FLOAT64, xmax FLOAT64, ymax FLOAT64>",
    description: "Returns the bounds in longitude and latitude of one geography.",
    example: "SELECT ST_BOUNDINGBOX(ST_GEOGFROMTEXT('POLYGON((0 0, 2 0, 2 2, 0 2, 0 0))'))",
    snippet: "ST_BOUNDINGBOX($1)$0",
  },
  {
    name: "ST_BUFFER",
    signature:
      "ST_BUFFER(geography, buffer_radius[, num_seg_quarter_circle => segments]) -> GEOGRAPHY",
    description:
      "Returns the area within a radius in meters around a geography, drawing each quarter circle with 8 segments unless told otherwise.",
    example: "SELECT ST_BUFFER(ST_GEOGPOINT(1, 1), 500)",
    snippet: "ST_BUFFER($1, $2)$0",
  },
  {
    name: "ST_BUFFERWITHTOLERANCE",
    signature:
      "ST_BUFFERWITHTOLERANCE(geography, buffer_radius, tolerance_meters => tolerance) -> GEOGRAPHY",
    description:
      "Returns the area within a radius in meters around a geography, with an outline that is off by no more than the tolerance.",
    example: "SELECT ST_BUFFERWITHTOLERANCE(ST_GEOGPOINT(1, 1), 500, tolerance_meters => 5)",
    snippet: "ST_BUFFERWITHTOLERANCE($1, $2, tolerance_meters => $3)$0",
  },
  {
    name: "ST_CENTROID",
    signature: "ST_CENTROID(geography) -> GEOGRAPHY",
    description:
      "Returns the center of mass of a geography as a point, weighing only the parts of the highest dimension.",
    example: "SELECT ST_CENTROID(ST_GEOGFROMTEXT('POLYGON((0 0, 2 0, 2 2, 0 2, 0 0))'))",
    snippet: "ST_CENTROID($1)$0",
  },
  {
    name: "ST_CENTROID_AGG",
    signature: "ST_CENTROID_AGG(geography) -> GEOGRAPHY",
    description:
      "Returns the center of mass of all geographies of a group as a point, weighing only the parts of the highest dimension.",
    example: "SELECT ST_CENTROID_AGG(location) FROM stores",
    snippet: "ST_CENTROID_AGG($1)$0",
  },
  {
    name: "ST_CLOSESTPOINT",
    signature: "ST_CLOSESTPOINT(geography_1, geography_2[, use_spheroid]) -> GEOGRAPHY",
    description: "Returns the point of the first geography that is nearest to the second.",
    example:
      "SELECT ST_CLOSESTPOINT(ST_GEOGFROMTEXT('LINESTRING(0 0, 1 0, 2 0)'), ST_GEOGPOINT(1, 1))",
    snippet: "ST_CLOSESTPOINT($1, $2)$0",
  },
  {
    name: "ST_CLUSTERDBSCAN",
    signature: "ST_CLUSTERDBSCAN(geography, epsilon, minimum_geographies) OVER (...) -> INT64",
    description:
      "Groups geographies that lie densely within epsilon meters of each other and returns the row's cluster, counted from 0, or NULL for noise.",
    example: "SELECT ST_CLUSTERDBSCAN(location, 1000, 3) OVER () FROM stores",
    snippet: "ST_CLUSTERDBSCAN($1, $2, $3) OVER ($4)$0",
  },
  {
    name: "ST_CONTAINS",
    signature: "ST_CONTAINS(geography_1, geography_2) -> BOOL",
    description:
      "Tells whether no point of the second geography lies outside the first and their interiors meet.",
    example:
      "SELECT ST_CONTAINS(ST_GEOGFROMTEXT('POLYGON((0 0, 2 0, 2 2, 0 2, 0 0))'), ST_GEOGPOINT(1, 1)); -- true",
    snippet: "ST_CONTAINS($1, $2)$0",
  },
  {
    name: "ST_CONVEXHULL",
    signature: "ST_CONVEXHULL(geography) -> GEOGRAPHY",
    description: "Returns the smallest convex shape that covers a geography.",
    example:
      "SELECT ST_CONVEXHULL(ST_UNION(ST_GEOGFROMTEXT('LINESTRING(0 0, 1 0, 2 0)'), ST_GEOGPOINT(1, 1)))",
    snippet: "ST_CONVEXHULL($1)$0",
  },
  {
    name: "ST_COVEREDBY",
    signature: "ST_COVEREDBY(geography_1, geography_2) -> BOOL",
    description:
      "Tells whether no point of the first geography lies outside the second, whose boundary counts as inside.",
    example:
      "SELECT ST_COVEREDBY(ST_GEOGPOINT(1, 1), ST_GEOGFROMTEXT('POLYGON((0 0, 2 0, 2 2, 0 2, 0 0))')); -- true",
    snippet: "ST_COVEREDBY($1, $2)$0",
  },
  {
    name: "ST_COVERS",
    signature: "ST_COVERS(geography_1, geography_2) -> BOOL",
    description:
      "Tells whether no point of the second geography lies outside the first, whose boundary counts as inside.",
    example:
      "SELECT ST_COVERS(ST_GEOGFROMTEXT('POLYGON((0 0, 2 0, 2 2, 0 2, 0 0))'), ST_GEOGPOINT(1, 1)); -- true",
    snippet: "ST_COVERS($1, $2)$0",
  },
  {
    name: "ST_DIFFERENCE",
    signature: "ST_DIFFERENCE(geography_1, geography_2) -> GEOGRAPHY",
    description: "Returns all points that lie in the first geography but not in the second.",
    example:
      "SELECT ST_DIFFERENCE(ST_GEOGFROMTEXT('POLYGON((0 0, 2 0, 2 2, 0 2, 0 0))'), ST_BUFFER(ST_GEOGPOINT(1, 1), 500))",
    snippet: "ST_DIFFERENCE($1, $2)$0",
  },
  {
    name: "ST_DIMENSION",
    signature: "ST_DIMENSION(geography) -> INT64",
    description:
      "Returns the highest dimension in a geography: 0 for points, 1 for lines, 2 for polygons and -1 when it is empty.",
    example: "SELECT ST_DIMENSION(ST_GEOGFROMTEXT('LINESTRING(0 0, 1 0, 2 0)')); -- 1",
    snippet: "ST_DIMENSION($1)$0",
  },
  {
    name: "ST_DISJOINT",
    signature: "ST_DISJOINT(geography_1, geography_2) -> BOOL",
    description: "Tells whether two geographies have no point in common.",
    example:
      "SELECT ST_DISJOINT(ST_GEOGFROMTEXT('POLYGON((0 0, 2 0, 2 2, 0 2, 0 0))'), ST_GEOGPOINT(1, 1)); -- false",
    snippet: "ST_DISJOINT($1, $2)$0",
  },
  {
    name: "ST_DISTANCE",
    signature: "ST_DISTANCE(geography_1, geography_2[, use_spheroid]) -> FLOAT64",
    description:
      "Returns the shortest distance in meters between a point of one geography and a point of the other.",
    example: "SELECT ST_DISTANCE(ST_GEOGFROMTEXT('LINESTRING(0 0, 1 0, 2 0)'), ST_GEOGPOINT(1, 1))",
    snippet: "ST_DISTANCE($1, $2)$0",
  },
  {
    name: "ST_DUMP",
    signature: "ST_DUMP(geography[, dimension]) -> ARRAY<GEOGRAPHY>",
    description:
      "Takes a geography apart into its single points, lines and polygons, or only those of one dimension.",
    example: "SELECT ST_DUMP(ST_GEOGFROMTEXT('MULTIPOINT(0 0, 1 1)'))",
    snippet: "ST_DUMP($1)$0",
  },
  {
    name: "ST_DWITHIN",
    signature: "ST_DWITHIN(geography_1, geography_2, distance[, use_spheroid]) -> BOOL",
    description:
      "Tells whether two geographies come within the given number of meters of each other.",
    example: "SELECT ST_DWITHIN(ST_GEOGPOINT(1, 1), ST_GEOGPOINT(1, 1.001), 500); -- true",
    snippet: "ST_DWITHIN($1, $2, $3)$0",
  },
  {
    name: "ST_ENDPOINT",
    signature: "ST_ENDPOINT(linestring) -> GEOGRAPHY",
    description: "Returns the last point of a line.",
    example: "SELECT ST_ENDPOINT(ST_GEOGFROMTEXT('LINESTRING(0 0, 1 0, 2 0)')); -- POINT(2 0)",
    snippet: "ST_ENDPOINT($1)$0",
  },
  {
    name: "ST_EQUALS",
    signature: "ST_EQUALS(geography_1, geography_2) -> BOOL",
    description: "Tells whether two geographies cover the same points, however they are written.",
    example:
      "SELECT ST_EQUALS(ST_GEOGFROMTEXT('POLYGON((0 0, 2 0, 2 2, 0 2, 0 0))'), ST_GEOGPOINT(1, 1)); -- false",
    snippet: "ST_EQUALS($1, $2)$0",
  },
  {
    name: "ST_EXTENT",
    signature:
      "ST_EXTENT(geography) -> STRUCT<xmin FLOAT64, ymin FLOAT64, xmax FLOAT64, ymax FLOAT64>",
    description: "Returns the bounds in longitude and latitude of all geographies of a group.",
    example: "SELECT ST_EXTENT(location) FROM stores",
    snippet: "ST_EXTENT($1)$0",
  },
  {
    name: "ST_EXTERIORRING",
    signature: "ST_EXTERIORRING(polygon) -> GEOGRAPHY",
    description: "Returns the outer ring of a polygon as a line.",
    example: "SELECT ST_EXTERIORRING(ST_GEOGFROMTEXT('POLYGON((0 0, 2 0, 2 2, 0 2, 0 0))'))",
    snippet: "ST_EXTERIORRING($1)$0",
  },
  {
    name: "ST_GEOGFROM",
    signature: "ST_GEOGFROM(expression) -> GEOGRAPHY",
    description: "Builds a geography from WKT, WKB or GeoJSON, recognizing the format by itself.",
    example: "SELECT ST_GEOGFROM('POINT(1 1)')",
    snippet: "ST_GEOGFROM($1)$0",
  },
  {
    name: "ST_GEOGFROMGEOJSON",
    signature: "ST_GEOGFROMGEOJSON(geojson_string[, make_valid => boolean]) -> GEOGRAPHY",
    description:
      "Builds a geography from a GeoJSON geometry, repairing faulty polygons when asked to.",
    example: 'SELECT ST_GEOGFROMGEOJSON(\'{"type": "Point", "coordinates": [1, 1]}\')',
    snippet: "ST_GEOGFROMGEOJSON($1)$0",
  },
  {
    name: "ST_GEOGFROMTEXT",
    signature:
      "ST_GEOGFROMTEXT(wkt_string[, oriented => boolean][, planar => boolean][, make_valid => boolean]) -> GEOGRAPHY",
    description: "Builds a geography from well-known text (WKT).",
    example: "SELECT ST_GEOGFROMTEXT('POINT(1 1)')",
    snippet: "ST_GEOGFROMTEXT($1)$0",
  },
  {
    name: "ST_GEOGFROMWKB",
    signature:
      "ST_GEOGFROMWKB(wkb_bytes[, oriented => boolean][, planar => boolean][, make_valid => boolean]) -> GEOGRAPHY",
    description:
      "Builds a geography from well-known binary (WKB), given as bytes or in hexadecimal digits.",
    example: "SELECT ST_GEOGFROMWKB(ST_ASBINARY(ST_GEOGPOINT(1, 1)))",
    snippet: "ST_GEOGFROMWKB($1)$0",
  },
  {
    name: "ST_GEOGPOINT",
    signature: "ST_GEOGPOINT(longitude, latitude) -> GEOGRAPHY",
    description: "Builds a point from its longitude and latitude in degrees, in this order.",
    example: "SELECT ST_GEOGPOINT(10.75, 59.91); -- POINT(10.75 59.91)",
    snippet: "ST_GEOGPOINT($1, $2)$0",
  },
  {
    name: "ST_GEOGPOINTFROMGEOHASH",
    signature: "ST_GEOGPOINTFROMGEOHASH(geohash) -> GEOGRAPHY",
    description: "Returns the point in the middle of the cell that a geohash names.",
    example: "SELECT ST_GEOGPOINTFROMGEOHASH('u4xsu')",
    snippet: "ST_GEOGPOINTFROMGEOHASH($1)$0",
  },
  {
    name: "ST_GEOHASH",
    signature: "ST_GEOHASH(point[, maxchars]) -> STRING",
    description:
      "Returns the geohash of a point, which is the coarser the fewer characters it has.",
    example: "SELECT ST_GEOHASH(ST_GEOGPOINT(1, 1), 5)",
    snippet: "ST_GEOHASH($1)$0",
  },
  {
    name: "ST_GEOMETRYTYPE",
    signature: "ST_GEOMETRYTYPE(geography) -> STRING",
    description: "Names the kind of a geography, such as ST_Point, ST_LineString or ST_Polygon.",
    example: "SELECT ST_GEOMETRYTYPE(ST_GEOGPOINT(1, 1)); -- ST_Point",
    snippet: "ST_GEOMETRYTYPE($1)$0",
  },
  {
    name: "ST_HAUSDORFFDISTANCE",
    signature: "ST_HAUSDORFFDISTANCE(geography_1, geography_2[, directed => boolean]) -> FLOAT64",
    description:
      "Returns the farthest that a vertex of one geography lies from the nearest vertex of the other, in meters, as a measure of how unlike they are.",
    example:
      "SELECT ST_HAUSDORFFDISTANCE(ST_GEOGFROMTEXT('LINESTRING(0 0, 1 0, 2 0)'), ST_GEOGPOINT(1, 1))",
    snippet: "ST_HAUSDORFFDISTANCE($1, $2)$0",
  },
  {
    name: "ST_INTERIORRINGS",
    signature: "ST_INTERIORRINGS(polygon) -> ARRAY<GEOGRAPHY>",
    description: "Returns the rings around the holes of a polygon as an array of lines.",
    example:
      "SELECT ST_INTERIORRINGS(ST_GEOGFROMTEXT('POLYGON((0 0, 2 0, 2 2, 0 2, 0 0))')); -- []",
    snippet: "ST_INTERIORRINGS($1)$0",
  },
  {
    name: "ST_INTERSECTION",
    signature: "ST_INTERSECTION(geography_1, geography_2) -> GEOGRAPHY",
    description: "Returns all points that lie in both geographies.",
    example:
      "SELECT ST_INTERSECTION(ST_GEOGFROMTEXT('POLYGON((0 0, 2 0, 2 2, 0 2, 0 0))'), ST_BUFFER(ST_GEOGPOINT(1, 1), 500))",
    snippet: "ST_INTERSECTION($1, $2)$0",
  },
  {
    name: "ST_INTERSECTS",
    signature: "ST_INTERSECTS(geography_1, geography_2) -> BOOL",
    description: "Tells whether two geographies have at least one point in common.",
    example:
      "SELECT ST_INTERSECTS(ST_GEOGFROMTEXT('POLYGON((0 0, 2 0, 2 2, 0 2, 0 0))'), ST_GEOGPOINT(1, 1)); -- true",
    snippet: "ST_INTERSECTS($1, $2)$0",
  },
  {
    name: "ST_INTERSECTSBOX",
    signature: "ST_INTERSECTSBOX(geography, lng1, lat1, lng2, lat2) -> BOOL",
    description:
      "Tells whether a geography meets the rectangle between a south-west and a north-east corner.",
    example: "SELECT ST_INTERSECTSBOX(ST_GEOGPOINT(1, 1), 0, 0, 2, 2); -- true",
    snippet: "ST_INTERSECTSBOX($1, $2, $3, $4, $5)$0",
  },
  {
    name: "ST_ISCLOSED",
    signature: "ST_ISCLOSED(geography) -> BOOL",
    description:
      "Tells whether a geography has only parts without a boundary, such as points and lines that end where they begin.",
    example: "SELECT ST_ISCLOSED(ST_GEOGFROMTEXT('LINESTRING(0 0, 1 0, 2 0)')); -- false",
    snippet: "ST_ISCLOSED($1)$0",
  },
  {
    name: "ST_ISCOLLECTION",
    signature: "ST_ISCOLLECTION(geography) -> BOOL",
    description: "Tells whether a geography consists of more than one point, line or polygon.",
    example: "SELECT ST_ISCOLLECTION(ST_GEOGFROMTEXT('LINESTRING(0 0, 1 0, 2 0)')); -- false",
    snippet: "ST_ISCOLLECTION($1)$0",
  },
  {
    name: "ST_ISEMPTY",
    signature: "ST_ISEMPTY(geography) -> BOOL",
    description: "Tells whether a geography holds no point, line or polygon at all.",
    example: "SELECT ST_ISEMPTY(ST_GEOGFROMTEXT('LINESTRING(0 0, 1 0, 2 0)')); -- false",
    snippet: "ST_ISEMPTY($1)$0",
  },
  {
    name: "ST_ISRING",
    signature: "ST_ISRING(geography) -> BOOL",
    description:
      "Tells whether a geography is a line that ends where it begins and does not cross itself.",
    example: "SELECT ST_ISRING(ST_GEOGFROMTEXT('LINESTRING(0 0, 1 0, 2 0)')); -- false",
    snippet: "ST_ISRING($1)$0",
  },
  {
    name: "ST_LENGTH",
    signature: "ST_LENGTH(geography[, use_spheroid]) -> FLOAT64",
    description: "Returns the length of the lines in meters, counting other shapes as 0.",
    example: "SELECT ST_LENGTH(ST_GEOGFROMTEXT('LINESTRING(0 0, 1 0, 2 0)'))",
    snippet: "ST_LENGTH($1)$0",
  },
  {
    name: "ST_LINEINTERPOLATEPOINT",
    signature: "ST_LINEINTERPOLATEPOINT(linestring, fraction) -> GEOGRAPHY",
    description: "Returns the point at a fraction from 0 to 1 of the way along a line.",
    example: "SELECT ST_LINEINTERPOLATEPOINT(ST_GEOGFROMTEXT('LINESTRING(0 0, 1 0, 2 0)'), 0.25)",
    snippet: "ST_LINEINTERPOLATEPOINT($1, $2)$0",
  },
  {
    name: "ST_LINELOCATEPOINT",
    signature: "ST_LINELOCATEPOINT(linestring, point) -> FLOAT64",
    description:
      "Returns the fraction of the way along a line, from 0 to 1, at which it comes nearest to a point.",
    example:
      "SELECT ST_LINELOCATEPOINT(ST_GEOGFROMTEXT('LINESTRING(0 0, 1 0, 2 0)'), ST_GEOGPOINT(1, 1))",
    snippet: "ST_LINELOCATEPOINT($1, $2)$0",
  },
  {
    name: "ST_LINESUBSTRING",
    signature: "ST_LINESUBSTRING(linestring, start_fraction, end_fraction) -> GEOGRAPHY",
    description: "Returns the stretch of a line between two fractions of its length.",
    example: "SELECT ST_LINESUBSTRING(ST_GEOGFROMTEXT('LINESTRING(0 0, 1 0, 2 0)'), 0, 0.5)",
    snippet: "ST_LINESUBSTRING($1, $2, $3)$0",
  },
  {
    name: "ST_MAKELINE",
    signature: "ST_MAKELINE(geography_1, geography_2) -> GEOGRAPHY",
    description: "Joins two points or lines, or an array of them, into one line.",
    example: "SELECT ST_MAKELINE(ST_GEOGPOINT(0, 0), ST_GEOGPOINT(1, 1)); -- LINESTRING(0 0, 1 1)",
    snippet: "ST_MAKELINE($1, $2)$0",
  },
  {
    name: "ST_MAKEPOLYGON",
    signature: "ST_MAKEPOLYGON(polygon_shell[, array_of_holes]) -> GEOGRAPHY",
    description:
      "Builds a polygon from a ring and optional holes, taking the smaller side of the ring as the inside.",
    example: "SELECT ST_MAKEPOLYGON(ST_GEOGFROMTEXT('LINESTRING(0 0, 2 0, 2 2, 0 0)'))",
    snippet: "ST_MAKEPOLYGON($1)$0",
  },
  {
    name: "ST_MAKEPOLYGONORIENTED",
    signature: "ST_MAKEPOLYGONORIENTED(array_of_rings) -> GEOGRAPHY",
    description:
      "Builds a polygon from rings whose direction decides the inside, which lies to the left, so that it may exceed a hemisphere.",
    example: "SELECT ST_MAKEPOLYGONORIENTED([ST_GEOGFROMTEXT('LINESTRING(0 0, 2 0, 2 2, 0 0)')])",
    snippet: "ST_MAKEPOLYGONORIENTED($1)$0",
  },
  {
    name: "ST_MAXDISTANCE",
    signature: "ST_MAXDISTANCE(geography_1, geography_2[, use_spheroid]) -> FLOAT64",
    description:
      "Returns the longest distance in meters between a point of one geography and a point of the other.",
    example:
      "SELECT ST_MAXDISTANCE(ST_GEOGFROMTEXT('LINESTRING(0 0, 1 0, 2 0)'), ST_GEOGPOINT(1, 1))",
    snippet: "ST_MAXDISTANCE($1, $2)$0",
  },
  {
    name: "ST_NPOINTS",
    signature: "ST_NPOINTS(geography) -> INT64",
    description:
      "Counts the vertices of all points, lines and polygons in a geography; another name for ST_NUMPOINTS.",
    example: "SELECT ST_NPOINTS(ST_MAKELINE(ST_GEOGPOINT(0, 0), ST_GEOGPOINT(1, 1))); -- 2",
    snippet: "ST_NPOINTS($1)$0",
  },
  {
    name: "ST_NUMGEOMETRIES",
    signature: "ST_NUMGEOMETRIES(geography) -> INT64",
    description: "Counts the single points, lines and polygons in a geography.",
    example: "SELECT ST_NUMGEOMETRIES(ST_GEOGFROMTEXT('POLYGON((0 0, 2 0, 2 2, 0 2, 0 0))')); -- 1",
    snippet: "ST_NUMGEOMETRIES($1)$0",
  },
  {
    name: "ST_NUMPOINTS",
    signature: "ST_NUMPOINTS(geography) -> INT64",
    description: "Counts the vertices of all points, lines and polygons in a geography.",
    example: "SELECT ST_NUMPOINTS(ST_MAKELINE(ST_GEOGPOINT(0, 0), ST_GEOGPOINT(1, 1))); -- 2",
    snippet: "ST_NUMPOINTS($1)$0",
  },
  {
    name: "ST_PERIMETER",
    signature: "ST_PERIMETER(geography[, use_spheroid]) -> FLOAT64",
    description:
      "Returns the length of the boundaries of the polygons in meters, counting other shapes as 0.",
    example: "SELECT ST_PERIMETER(ST_GEOGFROMTEXT('POLYGON((0 0, 2 0, 2 2, 0 2, 0 0))'))",
    snippet: "ST_PERIMETER($1)$0",
  },
  {
    name: "ST_POINTN",
    signature: "ST_POINTN(linestring, index) -> GEOGRAPHY",
    description:
      "Returns a vertex of a line, counted from 1, or from the end when the index is negative.",
    example: "SELECT ST_POINTN(ST_GEOGFROMTEXT('LINESTRING(0 0, 1 0, 2 0)'), 1); -- POINT(0 0)",
    snippet: "ST_POINTN($1, $2)$0",
  },
  {
    name: "ST_SIMPLIFY",
    signature: "ST_SIMPLIFY(geography, tolerance_meters) -> GEOGRAPHY",
    description:
      "Removes vertices from a geography without moving any edge by more than the tolerance.",
    example: "SELECT ST_SIMPLIFY(ST_GEOGFROMTEXT('LINESTRING(0 0, 1 0, 2 0)'), 100)",
    snippet: "ST_SIMPLIFY($1, $2)$0",
  },
  {
    name: "ST_SNAPTOGRID",
    signature: "ST_SNAPTOGRID(geography, grid_size) -> GEOGRAPHY",
    description:
      "Moves each vertex to the nearest point of a grid whose spacing is given in degrees and rounded to a power of ten below 1.",
    example: "SELECT ST_SNAPTOGRID(ST_GEOGPOINT(10.753, 59.912), 0.1)",
    snippet: "ST_SNAPTOGRID($1, $2)$0",
  },
  {
    name: "ST_STARTPOINT",
    signature: "ST_STARTPOINT(linestring) -> GEOGRAPHY",
    description: "Returns the first point of a line.",
    example: "SELECT ST_STARTPOINT(ST_GEOGFROMTEXT('LINESTRING(0 0, 1 0, 2 0)')); -- POINT(0 0)",
    snippet: "ST_STARTPOINT($1)$0",
  },
  {
    name: "ST_TOUCHES",
    signature: "ST_TOUCHES(geography_1, geography_2) -> BOOL",
    description: "Tells whether two geographies meet while their interiors do not.",
    example:
      "SELECT ST_TOUCHES(ST_GEOGFROMTEXT('POLYGON((0 0, 2 0, 2 2, 0 2, 0 0))'), ST_GEOGPOINT(1, 1)); -- false",
    snippet: "ST_TOUCHES($1, $2)$0",
  },
  {
    name: "ST_UNION",
    signature: "ST_UNION(geography_1, geography_2) -> GEOGRAPHY",
    description: "Returns all points that lie in either geography, or in any of an array of them.",
    example:
      "SELECT ST_UNION(ST_GEOGFROMTEXT('POLYGON((0 0, 2 0, 2 2, 0 2, 0 0))'), ST_BUFFER(ST_GEOGPOINT(1, 1), 500))",
    snippet: "ST_UNION($1, $2)$0",
  },
  {
    name: "ST_UNION_AGG",
    signature: "ST_UNION_AGG(geography) -> GEOGRAPHY",
    description: "Merges all geographies of a group into one, ignoring NULLs.",
    example: "SELECT ST_UNION_AGG(location) FROM stores",
    snippet: "ST_UNION_AGG($1)$0",
  },
  {
    name: "ST_WITHIN",
    signature: "ST_WITHIN(geography_1, geography_2) -> BOOL",
    description:
      "Tells whether no point of the first geography lies outside the second and their interiors meet.",
    example:
      "SELECT ST_WITHIN(ST_GEOGPOINT(1, 1), ST_GEOGFROMTEXT('POLYGON((0 0, 2 0, 2 2, 0 2, 0 0))')); -- true",
    snippet: "ST_WITHIN($1, $2)$0",
  },
  {
    name: "ST_X",
    signature: "ST_X(point) -> FLOAT64",
    description: "Returns the longitude of a point in degrees.",
    example: "SELECT ST_X(ST_GEOGPOINT(10, 60)); -- 10",
    snippet: "ST_X($1)$0",
  },
  {
    name: "ST_Y",
    signature: "ST_Y(point) -> FLOAT64",
    description: "Returns the latitude of a point in degrees.",
    example: "SELECT ST_Y(ST_GEOGPOINT(10, 60)); -- 60",
    snippet: "ST_Y($1)$0",
  },
  {
    name: "S2_CELLIDFROMPOINT",
    signature: "S2_CELLIDFROMPOINT(point[, level => cell_level]) -> INT64",
    description:
      "Returns the ID of the S2 cell in which a point lies, by default at the finest level, 30.",
    example: "SELECT S2_CELLIDFROMPOINT(ST_GEOGPOINT(1, 1), level => 10)",
    snippet: "S2_CELLIDFROMPOINT($1)$0",
  },
  {
    name: "S2_COVERINGCELLIDS",
    signature:
      "S2_COVERINGCELLIDS(geography[, min_level => cell_level][, max_level => cell_level][, max_cells => count][, buffer => meters]) -> ARRAY<INT64>",
    description: "Returns the IDs of S2 cells that together cover a geography.",
    example:
      "SELECT S2_COVERINGCELLIDS(ST_GEOGFROMTEXT('POLYGON((0 0, 2 0, 2 2, 0 2, 0 0))'), max_cells => 8)",
    snippet: "S2_COVERINGCELLIDS($1)$0",
  },
];
