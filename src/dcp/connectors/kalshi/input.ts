/** The input form of Kalshi's sources, and which of its fields each source uses. */
import { Data, Effect, Schema, Struct } from "effect";
import {
  cappedMaxRows,
  commaList,
  maxRowsField,
  optionalField,
  textField,
  trimmed,
  undecodedInput,
} from "../frame/form-fields.ts";

/**
 * Failure for input that decodes as a form but makes no sense for the chosen source, such as a
 * paused status on events.
 */
export class KalshiError extends Data.TaggedError("KalshiError")<{
  readonly message: string;
  readonly cause?: unknown;
}> {}

/**
 * Compared with `>`, so a request for exactly this many candles still passes.
 */
const MAX_CANDLES = 5_000;
/**
 * Values are seconds. The keys double as the choices of the form's `window` field and as the type
 * of `KalshiInput.window`, so an entry added here widens both.
 */
export const WINDOW_SECONDS = {
  "1h": 3_600,
  "6h": 21_600,
  "24h": 86_400,
  "3d": 259_200,
  "7d": 604_800,
  "14d": 1_209_600,
  "30d": 2_592_000,
};
/**
 * Values are minutes, not seconds, so the candle count multiplies them by 60 first. The keys feed
 * the form's `period` field in the same way.
 */
export const PERIOD_MINUTES = { "1m": 1, "1h": 60, "1d": 1_440 };

export const kalshiQueryInput = Schema.Struct({
  seriesTicker: textField({
    title: "Series ticker",
    description:
      "Kalshi series ticker filter, e.g. KXHIGHNY. Required for the candlesticks source.",
    placeholder: "KXHIGHNY",
    order: 0,
  }),
  eventTicker: textField({
    title: "Event ticker",
    description: "Kalshi event ticker filter for the markets source, e.g. KXHIGHNY-26JUL15.",
    placeholder: "KXHIGHNY-26JUL15",
    order: 1,
  }),
  marketTicker: textField({
    title: "Market ticker",
    description:
      "Single market ticker, e.g. KXHIGHNY-26JUL15-T97. Filters the trades source and is required for the candlesticks source.",
    placeholder: "KXHIGHNY-26JUL15-T97",
    order: 2,
  }),
  status: optionalField(Schema.Literal("unopened", "open", "paused", "closed", "settled"), {
    title: "Status",
    description:
      "Market or event status filter. Leave empty for all statuses. The paused status only applies to markets.",
    widget: "select",
    order: 3,
  }),
  window: optionalField(Schema.Literal(...Struct.keys(WINDOW_SECONDS)), {
    title: "Time window",
    description:
      "Rolling lookback window for the trades and candlesticks sources, fetched relative to each refresh.",
    widget: "select",
    order: 4,
  }),
  period: optionalField(Schema.Literal(...Struct.keys(PERIOD_MINUTES)), {
    title: "Candlestick period",
    description: "Candlestick interval for the candlesticks source.",
    widget: "select",
    order: 5,
  }),
  category: textField({
    title: "Category",
    description:
      "Series category filter for the series source, e.g. Politics, Economics, Climate and Weather.",
    placeholder: "Economics",
    order: 6,
    advanced: true,
  }),
  tickers: textField({
    title: "Tickers",
    description: "Comma-separated list of market tickers to fetch with the markets source.",
    placeholder: "KXHIGHNY-26JUL15-T97, KXHIGHNY-26JUL15-T99",
    order: 7,
    advanced: true,
  }),
  maxRows: maxRowsField(8),
}).annotations({ identifier: "kalshiQueryInput" });

/** Fields that the source does not use are empty. */
export interface KalshiInput {
  readonly sourceKey: string;
  readonly seriesTicker: string;
  readonly eventTicker: string;
  readonly marketTicker: string;
  readonly status: string;
  /**
   * The empty string is no key of WINDOW_SECONDS, so code that looks up the length has to rule it
   * out first.
   */
  readonly window: keyof typeof WINDOW_SECONDS | "";
  readonly period: keyof typeof PERIOD_MINUTES | "";
  readonly category: string;
  readonly tickers: readonly string[];
  /**
   * Filled for every source, unlike the filters above.
   */
  readonly maxRows: number;
}

/**
 * Refuses an unknown window or period. The connector calculates with them, so Kalshi's own check
 * would come too late.
 */
const requireKnownDurations = Schema.decodeUnknown(kalshiQueryInput);

/**
 * Reduces the form to the fields that `sourceKey` uses and fills in the defaults. Candlesticks are
 * checked in a fixed order: both tickers present, then known durations, then the number of
 * candles.
 */
export const normalizeKalshiInput = Effect.fnUntraced(function* (
  input: unknown,
  sourceKey: string,
) {
  const raw = yield* undecodedInput(kalshiQueryInput, input);
  const seriesTicker = trimmed(raw.seriesTicker);
  const marketTicker = trimmed(raw.marketTicker);
  const status = raw.status ?? "";
  // `||` rather than `??`, so that an empty string gets the default as well.
  const window = raw.window || "24h";
  const period = raw.period || "1h";
  // Lays the given fields over an otherwise empty input; the spread has to come last to win. A
  // branch that leaves a field out thereby drops what the user entered: a category sent with the
  // markets source does not reach the result.
  const keep = (fields: Partial<KalshiInput>): KalshiInput => ({
    sourceKey,
    seriesTicker: "",
    eventTicker: "",
    marketTicker: "",
    status: "",
    window: "",
    period: "",
    category: "",
    tickers: [],
    maxRows: cappedMaxRows(raw.maxRows),
    ...fields,
  });

  switch (sourceKey) {
    case "markets":
      return keep({
        seriesTicker,
        eventTicker: trimmed(raw.eventTicker),
        status,
        tickers: commaList(raw.tickers),
      });
    case "events":
      // The form has one status list for markets and events, so this value can arrive here and has
      // to be caught.
      if (status === "paused")
        return yield* new KalshiError({
          message:
            "The paused status only applies to the markets source. Use unopened, open, closed, or settled for events.",
        });
      return keep({ seriesTicker, status });
    case "series":
      return keep({ category: trimmed(raw.category) });
    case "trades":
      // Decodes the window alone. A bad period does not matter to trades, because `keep` leaves it
      // empty.
      yield* requireKnownDurations({ window });
      return keep({ marketTicker, window });
    // Candlesticks have no case of their own, so any key not listed above also meets these checks.
    default: {
      if (!seriesTicker || !marketTicker)
        return yield* new KalshiError({
          message: "The candlesticks source requires both a series ticker and a market ticker.",
        });
      // Has to run before the division. An unknown key would look up undefined, the quotient would
      // be NaN, and `NaN > MAX_CANDLES` is false, so the limit would not stop it.
      yield* requireKnownDurations({ window, period });
      // Both sides are in seconds. 3d at 1m gives 259,200 / 60 = 4,320 and passes; 7d at 1m gives
      // 604,800 / 60 = 10,080 and is refused.
      const candles = WINDOW_SECONDS[window] / (PERIOD_MINUTES[period] * 60);
      if (candles > MAX_CANDLES)
        return yield* new KalshiError({
          message: `A ${window} window at a ${period} period needs ${candles} candlesticks, above the Kalshi limit of ${MAX_CANDLES}. Shorten the window or use a coarser period.`,
        });
      return keep({ seriesTicker, marketTicker, window, period });
    }
  }
});
