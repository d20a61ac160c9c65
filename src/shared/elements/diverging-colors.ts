/** Diverging colour scales. A chart or table can have one as the value of an attribute. */
import { Schema } from "effect";
import { strictStruct } from "./element-records.ts";

/**
 * Both forms of a scale share this literal, so it cannot tell them apart; the other keys do.
 * `domain` and `palette` are required in the first form and refused as undeclared keys in the
 * second, so no value fits both.
 */
const mode = Schema.Literal("diverging");
/**
 * Takes three or six hex digits in either case: `#0af` and `#00AAFF` pass, `#00aaff80` and `red`
 * do not. The group keeps both anchors on both lengths; without it `#abcxyz` would pass.
 */
const color = Schema.String.pipe(Schema.pattern(/^#(?:[0-9a-f]{3}|[0-9a-f]{6})$/i));
/**
 * Zero is refused along with negative numbers, and `Finite` already refuses NaN and the
 * infinities.
 */
const magnitude = Schema.Finite.pipe(Schema.positive());
/**
 * Both ends are included. A fraction such as 0.5 also passes and counts as half a percent, not as
 * 50.
 */
const percent = Schema.Finite.pipe(Schema.between(0, 100));

/**
 * The nested form needs each of its keys except `groupId`, which starts with a letter or digit and
 * has at most 128 characters. In the older form only `mode` is required, so `{ mode: "diverging"
 * }` is valid and readers must cope with any other key being absent.
 */
export const DivergingColorScaleSchema = Schema.Union(
  strictStruct({
    mode,
    center: Schema.Finite,
    domain: Schema.Union(
      strictStruct({
        mode: Schema.Literal("auto"),
        scope: Schema.Literal("result-set"),
        groupId: Schema.optional(
          Schema.String.pipe(Schema.pattern(/^[A-Za-z0-9][A-Za-z0-9._:-]{0,127}$/)),
        ),
      }),
      strictStruct({ mode: Schema.Literal("fixed"), maxMagnitude: magnitude }),
    ),
    palette: Schema.Union(
      strictStruct({ name: Schema.Literal("default") }),
      strictStruct({ name: Schema.Literal("custom"), positiveColor: color, negativeColor: color }),
    ),
    maxColorMixPercent: percent,
  }),
  // The older form of a scale, without nested records.
  strictStruct({
    mode,
    center: Schema.optional(Schema.Finite),
    domainMax: Schema.optional(magnitude),
    positiveColor: Schema.optional(color),
    negativeColor: Schema.optional(color),
    maxColorMixPercent: Schema.optional(percent),
  }),
);

/** CSS's colour names, and the keywords that are allowed in place of a colour. */
export const CSS_COLOR_KEYWORDS: readonly string[] = `
  aliceblue antiquewhite aqua aquamarine azure beige bisque black blanchedalmond blue blueviolet
  brown burlywood cadetblue chartreuse chocolate coral cornflowerblue cornsilk crimson cyan
  darkblue darkcyan darkgoldenrod darkgray darkgreen darkgrey darkkhaki darkmagenta darkolivegreen
  darkorange darkorchid darkred darksalmon darkseagreen darkslateblue darkslategray darkslategrey
  darkturquoise darkviolet deeppink deepskyblue dimgray dimgrey dodgerblue firebrick floralwhite
  forestgreen fuchsia gainsboro ghostwhite gold goldenrod gray green greenyellow grey honeydew
  hotpink indianred indigo ivory khaki lavender lavenderblush lawngreen lemonchiffon lightblue
  lightcoral lightcyan lightgoldenrodyellow lightgray lightgreen lightgrey lightpink lightsalmon
  lightseagreen lightskyblue lightslategray lightslategrey lightsteelblue lightyellow lime
  limegreen linen magenta maroon mediumaquamarine mediumblue mediumorchid mediumpurple
  mediumseagreen mediumslateblue mediumspringgreen mediumturquoise mediumvioletred midnightblue
  mintcream mistyrose moccasin navajowhite navy oldlace olive olivedrab orange orangered orchid
  palegoldenrod palegreen paleturquoise palevioletred papayawhip peachpuff peru pink plum
  powderblue purple rebeccapurple red rosybrown royalblue saddlebrown salmon sandybrown seagreen
  seashell sienna silver skyblue slateblue slategray slategrey snow springgreen steelblue tan teal
  thistle tomato turquoise violet wheat white whitesmoke yellow yellowgreen
  transparent none currentcolor inherit initial unset revert
`
  .trim()
  .split(/\s+/);
