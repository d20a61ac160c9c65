/** The mathematical functions of Microsoft SQL Server. */
import type { FunctionEntry } from "../format.ts";

/**
 * Describes the numeric functions, whose main trap is the result type. Where the signature says
 * "same as expression", an int argument can lose its fraction: RADIANS(180) is 3, which is why the
 * example writes 180.0. Those marked float convert first, so SQUARE(4) is a float. Rounding
 * follows the number line, not the size: CEILING(-4.2) is -4 and FLOOR(-4.8) is -5. ATN2 takes y
 * before x, so ATN2(1, -1) is about 2.356, and LOG takes the base second, so LOG(8, 2) is 3.
 * Snippets cover required arguments only; RAND therefore has no stop inside its parentheses.
 */
export const mathematicalFunctions: readonly FunctionEntry[] = [
  {
    name: "ABS",
    signature: "ABS(expression) -> same as expression",
    description: "Returns the number without its sign.",
    example: "SELECT ABS(-7)",
    snippet: "ABS($1)$0",
  },
  {
    name: "ACOS",
    signature: "ACOS(float_expression) -> float",
    description:
      "Returns the angle in radians whose cosine is the argument, which must lie between -1 and 1.",
    example: "SELECT ACOS(0.5)",
    snippet: "ACOS($1)$0",
  },
  {
    name: "ASIN",
    signature: "ASIN(float_expression) -> float",
    description:
      "Returns the angle in radians whose sine is the argument, which must lie between -1 and 1.",
    example: "SELECT ASIN(0.5)",
    snippet: "ASIN($1)$0",
  },
  {
    name: "ATAN",
    signature: "ATAN(float_expression) -> float",
    description: "Returns the angle in radians whose tangent is the argument.",
    example: "SELECT ATAN(1)",
    snippet: "ATAN($1)$0",
  },
  {
    name: "ATN2",
    signature: "ATN2(y, x) -> float",
    description:
      "Returns the angle in radians, from -pi to pi, of the point whose vertical coordinate comes first.",
    example: "SELECT ATN2(1, -1)",
    snippet: "ATN2($1, $2)$0",
  },
  {
    name: "CEILING",
    signature: "CEILING(expression) -> same as expression",
    description: "Rounds up to the nearest whole number.",
    example: "SELECT CEILING(4.2)",
    snippet: "CEILING($1)$0",
  },
  {
    name: "COS",
    signature: "COS(float_expression) -> float",
    description: "Returns the cosine of an angle given in radians.",
    example: "SELECT COS(1)",
    snippet: "COS($1)$0",
  },
  {
    name: "COT",
    signature: "COT(float_expression) -> float",
    description: "Returns the cotangent of an angle given in radians.",
    example: "SELECT COT(1)",
    snippet: "COT($1)$0",
  },
  {
    name: "DEGREES",
    signature: "DEGREES(expression) -> same as expression",
    description:
      "Converts an angle from radians to degrees. An integer gives an integer, without the fraction.",
    example: "SELECT DEGREES(PI())",
    snippet: "DEGREES($1)$0",
  },
  {
    name: "EXP",
    signature: "EXP(float_expression) -> float",
    description: "Returns Euler's number e raised to the given power.",
    example: "SELECT EXP(0)",
    snippet: "EXP($1)$0",
  },
  {
    name: "FLOOR",
    signature: "FLOOR(expression) -> same as expression",
    description: "Rounds down to the nearest whole number.",
    example: "SELECT FLOOR(4.8)",
    snippet: "FLOOR($1)$0",
  },
  {
    name: "LOG",
    signature: "LOG(float_expression [, base]) -> float",
    description: "Returns the natural logarithm of a number, or that to the base given second.",
    example: "SELECT LOG(8, 2)",
    snippet: "LOG($1)$0",
  },
  {
    name: "LOG10",
    signature: "LOG10(float_expression) -> float",
    description: "Returns the logarithm of a positive number to base 10.",
    example: "SELECT LOG10(100)",
    snippet: "LOG10($1)$0",
  },
  {
    name: "PI",
    signature: "PI() -> float",
    description: "Returns the constant pi, about 3.14159.",
    example: "SELECT PI()",
    snippet: "PI()$0",
  },
  {
    name: "POWER",
    signature: "POWER(expression, y) -> same as expression",
    description:
      "Raises the first number to the power of the second. The result has the type of the first, so POWER(2, -1) is 0.",
    example: "SELECT POWER(2, 10)",
    snippet: "POWER($1, $2)$0",
  },
  {
    name: "RADIANS",
    signature: "RADIANS(expression) -> same as expression",
    description:
      "Converts an angle from degrees to radians. An integer gives an integer, without the fraction.",
    example: "SELECT RADIANS(180.0)",
    snippet: "RADIANS($1)$0",
  },
  {
    name: "RAND",
    signature: "RAND([seed]) -> float",
    description:
      "Returns a pseudo-random number between 0 and 1, the same for all rows of a query. A seed makes it repeatable.",
    example: "SELECT RAND()",
    snippet: "RAND()$0",
  },
  {
    name: "ROUND",
    signature: "ROUND(expression, length [, function]) -> same as expression",
    description:
      "Rounds to the given number of decimal places. A third argument other than 0 cuts off instead.",
    example: "SELECT ROUND(3.14159, 2)",
    snippet: "ROUND($1, $2)$0",
  },
  {
    name: "SIGN",
    signature: "SIGN(expression) -> same as expression",
    description: "Returns -1 for a negative number, 0 for zero and 1 for a positive one.",
    example: "SELECT SIGN(-7)",
    snippet: "SIGN($1)$0",
  },
  {
    name: "SIN",
    signature: "SIN(float_expression) -> float",
    description: "Returns the sine of an angle given in radians.",
    example: "SELECT SIN(1)",
    snippet: "SIN($1)$0",
  },
  {
    name: "SQRT",
    signature: "SQRT(float_expression) -> float",
    description: "Returns the square root of a number that is not negative.",
    example: "SELECT SQRT(16)",
    snippet: "SQRT($1)$0",
  },
  {
    name: "SQUARE",
    signature: "SQUARE(float_expression) -> float",
    description: "Returns the number multiplied by itself.",
    example: "SELECT SQUARE(4)",
    snippet: "SQUARE($1)$0",
  },
  {
    name: "TAN",
    signature: "TAN(float_expression) -> float",
    description: "Returns the tangent of an angle given in radians.",
    example: "SELECT TAN(1)",
    snippet: "TAN($1)$0",
  },
];
