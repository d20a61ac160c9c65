/** The map functions of Trino. */
import type { FunctionEntry } from "../format.ts";

/**
 * Describes how Trino builds, merges and rewrites maps. Most samples use MAP(ARRAY['a', 'b'],
 * ARRAY[1, 2]), which pairs by position: a with 1, b with 2. The MAP snippet already has
 * ARRAY[...] around its stops, so only elements are typed, while MAP_FROM_ENTRIES expects the
 * whole array. Repeated keys are treated in three ways: MAP_CONCAT keeps the last value, so b
 * becomes 9; MAP_FROM_ENTRIES does not allow them; MULTIMAP_FROM_ENTRIES collects them, giving a
 * the array [1, 2]. MAP_ZIP_WITH adds up to 2 and 4, but a key found in one map only would give
 * NULL. ELEMENT_AT leaves its key unquoted, so text keys need quotes.
 */
export const mapFunctions: readonly FunctionEntry[] = [
  {
    name: "MAP_KEYS",
    signature: "MAP_KEYS(map) -> array(K)",
    description: "Returns the keys of a map as an array.",
    example: "SELECT MAP_KEYS(MAP(ARRAY['a', 'b'], ARRAY[1, 2]))",
    snippet: "MAP_KEYS($1)$0",
  },
  {
    name: "MAP_VALUES",
    signature: "MAP_VALUES(map) -> array(V)",
    description: "Returns the values of a map as an array.",
    example: "SELECT MAP_VALUES(MAP(ARRAY['a', 'b'], ARRAY[1, 2]))",
    snippet: "MAP_VALUES($1)$0",
  },
  {
    name: "MAP_ENTRIES",
    signature: "MAP_ENTRIES(map) -> array(row(K, V))",
    description: "Returns the entries of a map as an array of rows of key and value.",
    example: "SELECT MAP_ENTRIES(MAP(ARRAY['a', 'b'], ARRAY[1, 2]))",
    snippet: "MAP_ENTRIES($1)$0",
  },
  {
    name: "MAP_CONCAT",
    signature: "MAP_CONCAT(map1, map2, ...) -> map(K, V)",
    description: "Merges maps into one; for a key that occurs in several, the last value wins.",
    example: "SELECT MAP_CONCAT(MAP(ARRAY['a', 'b'], ARRAY[1, 2]), MAP(ARRAY['b'], ARRAY[9]))",
    snippet: "MAP_CONCAT($1, $2)$0",
  },
  {
    name: "MAP_FILTER",
    signature: "MAP_FILTER(map, lambda) -> map(K, V)",
    description:
      "Keeps the entries of a map for which the lambda, given key and value, returns true.",
    example: "SELECT MAP_FILTER(MAP(ARRAY['a', 'b'], ARRAY[1, 2]), (k, v) -> v > 1)",
    snippet: "MAP_FILTER($1, (k, v) -> $2)$0",
  },
  {
    name: "MAP_ZIP_WITH",
    signature: "MAP_ZIP_WITH(map(K, V1), map(K, V2), function(K, V1, V2, V3)) -> map(K, V3)",
    description:
      "Merges two maps with a function that gets each key and its two values, NULL where a map lacks the key.",
    example:
      "SELECT MAP_ZIP_WITH(MAP(ARRAY['a', 'b'], ARRAY[1, 2]), MAP(ARRAY['a', 'b'], ARRAY[1, 2]), (k, v1, v2) -> v1 + v2)",
    snippet: "MAP_ZIP_WITH($1, $2, (k, v1, v2) -> $3)$0",
  },
  {
    name: "TRANSFORM_KEYS",
    signature: "TRANSFORM_KEYS(map(K1, V), function(K1, V, K2)) -> map(K2, V)",
    description: "Replaces each key of a map by what the lambda makes of key and value.",
    example: "SELECT TRANSFORM_KEYS(MAP(ARRAY['a', 'b'], ARRAY[1, 2]), (k, v) -> UPPER(k))",
    snippet: "TRANSFORM_KEYS($1, (k, v) -> $2)$0",
  },
  {
    name: "TRANSFORM_VALUES",
    signature: "TRANSFORM_VALUES(map(K, V1), function(K, V1, V2)) -> map(K, V2)",
    description: "Replaces each value of a map by what the lambda makes of key and value.",
    example: "SELECT TRANSFORM_VALUES(MAP(ARRAY['a', 'b'], ARRAY[1, 2]), (k, v) -> v * 10)",
    snippet: "TRANSFORM_VALUES($1, (k, v) -> $2)$0",
  },
  {
    name: "MAP",
    signature: "MAP(array(K), array(V)) -> map(K, V)",
    description: "Builds a map from an array of keys and an equally long array of values.",
    example: "SELECT MAP(ARRAY['a', 'b'], ARRAY[1, 2])",
    snippet: "MAP(ARRAY[$1], ARRAY[$2])$0",
  },
  {
    name: "MAP_FROM_ENTRIES",
    signature: "MAP_FROM_ENTRIES(entries) -> map(K, V)",
    description: "Builds a map from an array of rows of key and value, in which no key may repeat.",
    example: "SELECT MAP_FROM_ENTRIES(ARRAY[ROW('a', 1), ROW('b', 2)])",
    snippet: "MAP_FROM_ENTRIES($1)$0",
  },
  {
    name: "MULTIMAP_FROM_ENTRIES",
    signature: "MULTIMAP_FROM_ENTRIES(entries) -> map(K, array(V))",
    description:
      "Builds a map from an array of rows of key and value, collecting all values of a key in an array.",
    example: "SELECT MULTIMAP_FROM_ENTRIES(ARRAY[ROW('a', 1), ROW('a', 2)])",
    snippet: "MULTIMAP_FROM_ENTRIES($1)$0",
  },
  {
    name: "CARDINALITY",
    signature: "CARDINALITY(map) -> bigint",
    description: "Returns the number of entries in a map.",
    example: "SELECT CARDINALITY(MAP(ARRAY['a', 'b'], ARRAY[1, 2]))",
    snippet: "CARDINALITY($1)$0",
  },
  {
    name: "ELEMENT_AT",
    signature: "ELEMENT_AT(map, key) -> V",
    description: "Returns the value of a key, or NULL when the map lacks it.",
    example: "SELECT ELEMENT_AT(MAP(ARRAY['a', 'b'], ARRAY[1, 2]), 'a')",
    snippet: "ELEMENT_AT($1, $2)$0",
  },
];
