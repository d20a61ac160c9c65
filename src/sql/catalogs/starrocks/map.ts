/** The map functions of StarRocks. */
import type { FunctionEntry } from "../format.ts";

/**
 * Describes the StarRocks functions that build, inspect and rewrite maps, as plain data. Argument
 * order differs between entries: MAP_APPLY takes its lambda first, while MAP_FILTER and the two
 * TRANSFORM functions take the map first, so $1 is a lambda body in one and a map in the others.
 * The MAP_APPLY snippet puts parentheses around $1 because that lambda must give a pair of key and
 * value. Where keys collide the last value wins: the MAP_CONCAT example gives a the value 1 and b
 * the value 5. ELEMENT_AT quotes its key stop, which suits text keys. CARDINALITY and MAP_SIZE
 * both count entries, here 2.
 */
export const mapFunctions: readonly FunctionEntry[] = [
  {
    name: "CARDINALITY",
    signature: "CARDINALITY(map) -> INT",
    description: "Returns the number of entries in a map.",
    example: "SELECT CARDINALITY(MAP{'a': 1, 'b': 2}); -- 2",
    snippet: "CARDINALITY($1)$0",
  },
  {
    name: "DISTINCT_MAP_KEYS",
    signature: "DISTINCT_MAP_KEYS(map) -> MAP",
    description: "Removes repeated keys from a map, keeping the last value of each.",
    example: "SELECT DISTINCT_MAP_KEYS(MAP{'a': 1, 'a': 2}); -- {\"a\":2}",
    snippet: "DISTINCT_MAP_KEYS($1)$0",
  },
  {
    name: "ELEMENT_AT",
    signature: "ELEMENT_AT(map, key) -> ANY",
    description: "Returns the value of a key, or NULL when the map lacks it.",
    example: "SELECT ELEMENT_AT(MAP{'a': 1, 'b': 2}, 'a'); -- 1",
    snippet: "ELEMENT_AT($1, '$2')$0",
  },
  {
    name: "MAP_APPLY",
    signature: "MAP_APPLY(lambda, map) -> MAP",
    description:
      "Builds a new map from the pair of key and value that the lambda makes of each entry.",
    example: "SELECT MAP_APPLY((k, v) -> (k, v * 10), MAP{'a': 1, 'b': 2});",
    snippet: "MAP_APPLY((k, v) -> ($1), $2)$0",
  },
  {
    name: "MAP_CONCAT",
    signature: "MAP_CONCAT(map1, map2, ...) -> MAP",
    description: "Merges maps into one; for a key that occurs in several, the last value wins.",
    example: "SELECT MAP_CONCAT(MAP{'a': 1, 'b': 2}, MAP{'b': 5});",
    snippet: "MAP_CONCAT($1, $2)$0",
  },
  {
    name: "MAP_FILTER",
    signature: "MAP_FILTER(map, lambda) -> MAP",
    description:
      "Keeps the entries of a map for which the lambda, given key and value, returns true.",
    example: "SELECT MAP_FILTER(MAP{'a': 1, 'b': 2}, (k, v) -> v > 1);",
    snippet: "MAP_FILTER($1, (k, v) -> $2)$0",
  },
  {
    name: "MAP_FROM_ARRAYS",
    signature: "MAP_FROM_ARRAYS(keys, values) -> MAP",
    description: "Builds a map from an array of keys and an equally long array of values.",
    example: "SELECT MAP_FROM_ARRAYS(['a', 'b'], [1, 2]); -- {\"a\":1,\"b\":2}",
    snippet: "MAP_FROM_ARRAYS($1, $2)$0",
  },
  {
    name: "MAP_KEYS",
    signature: "MAP_KEYS(map) -> ARRAY",
    description: "Returns the keys of a map as an array.",
    example: "SELECT MAP_KEYS(MAP{'a': 1, 'b': 2});",
    snippet: "MAP_KEYS($1)$0",
  },
  {
    name: "MAP_SIZE",
    signature: "MAP_SIZE(map) -> INT",
    description: "Returns the number of entries in a map.",
    example: "SELECT MAP_SIZE(MAP{'a': 1, 'b': 2}); -- 2",
    snippet: "MAP_SIZE($1)$0",
  },
  {
    name: "MAP_VALUES",
    signature: "MAP_VALUES(map) -> ARRAY",
    description: "Returns the values of a map as an array.",
    example: "SELECT MAP_VALUES(MAP{'a': 1, 'b': 2});",
    snippet: "MAP_VALUES($1)$0",
  },
  {
    name: "TRANSFORM_KEYS",
    signature: "TRANSFORM_KEYS(map, lambda) -> MAP",
    description: "Replaces each key of a map by what the lambda makes of key and value.",
    example: "SELECT TRANSFORM_KEYS(MAP{'a': 1, 'b': 2}, (k, v) -> UPPER(k));",
    snippet: "TRANSFORM_KEYS($1, (k, v) -> $2)$0",
  },
  {
    name: "TRANSFORM_VALUES",
    signature: "TRANSFORM_VALUES(map, lambda) -> MAP",
    description: "Replaces each value of a map by what the lambda makes of key and value.",
    example: "SELECT TRANSFORM_VALUES(MAP{'a': 1, 'b': 2}, (k, v) -> v * 10);",
    snippet: "TRANSFORM_VALUES($1, (k, v) -> $2)$0",
  },
];
