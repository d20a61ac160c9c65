/** The columns of Kalshi's sources. Prices and counts arrive as decimal texts. */
import { stringOrNull } from "../../../base/untyped-values.ts";
import { type CellType, described, flag, json, numeric, text } from "../frame/columns.ts";

const timestamp: CellType = { type: "timestamp", read: (value) => stringOrNull(value) || null };

export const marketColumns = [
  described("ticker", text, "Unique market ticker."),
  described("event_ticker", text, "Ticker of the event that the market belongs to."),
  described("market_type", text, "Kind of market, such as binary or scalar."),
  described("title", text, "Market title."),
  described("subtitle", text, "Market subtitle."),
  described("yes_sub_title", text, "Short title of the Yes side."),
  described("no_sub_title", text, "Short title of the No side."),
  described("status", text, "Lifecycle status of the market."),
  described("result", text, "Outcome, once the market is determined."),
  described("strike_type", text, "How the outcome is compared with the strike."),
  described("can_close_early", flag, "Whether the market can close before its close time."),
  described("created_time", timestamp, "When the market was created."),
  described("updated_time", timestamp, "When the market was last updated."),
  described("open_time", timestamp, "When trading opens."),
  described("close_time", timestamp, "When trading closes."),
  described("expiration_time", timestamp, "When the market expires."),
  described("expected_expiration_time", timestamp, "When the market is expected to expire."),
  described("settlement_ts", timestamp, "When the market was settled."),
  described("yes_bid", numeric, "Best Yes bid price in dollars.", "yes_bid_dollars"),
  described("yes_ask", numeric, "Best Yes ask price in dollars.", "yes_ask_dollars"),
  described("no_bid", numeric, "Best No bid price in dollars.", "no_bid_dollars"),
  described("no_ask", numeric, "Best No ask price in dollars.", "no_ask_dollars"),
  described("last_price", numeric, "Most recent trade price in dollars.", "last_price_dollars"),
  described(
    "previous_price",
    numeric,
    "Previous reference price in dollars.",
    "previous_price_dollars",
  ),
  described("volume", numeric, "Total contracts traded.", "volume_fp"),
  described(
    "volume_24h",
    numeric,
    "Contracts traded during the previous 24 hours.",
    "volume_24h_fp",
  ),
  described("open_interest", numeric, "Open contract interest.", "open_interest_fp"),
  described(
    "notional_value",
    numeric,
    "Notional contract value in dollars.",
    "notional_value_dollars",
  ),
  described(
    "settlement_value",
    numeric,
    "Settlement value in dollars.",
    "settlement_value_dollars",
  ),
  described("yes_bid_size", numeric, "Contracts available at the best Yes bid.", "yes_bid_size_fp"),
  described("yes_ask_size", numeric, "Contracts available at the best Yes ask.", "yes_ask_size_fp"),
  described("floor_strike", numeric, "Lower bound of the strike."),
  described("cap_strike", numeric, "Upper bound of the strike."),
  described("custom_strike", json, "Strike of a market with custom terms."),
  described("rules_primary", text, "Main rules of the market."),
];

export const eventColumns = [
  described("event_ticker", text, "Unique event ticker."),
  described("series_ticker", text, "Ticker of the series that the event belongs to."),
  described("title", text, "Event title."),
  described("sub_title", text, "Event subtitle."),
  described("category", text, "Event category."),
  described("mutually_exclusive", flag, "Whether only one of its markets can resolve to Yes."),
  described("available_on_brokers", flag, "Whether brokers offer the event."),
  described("collateral_return_type", text, "How collateral is returned."),
  described("strike_date", timestamp, "Date that the event is about."),
  described("strike_period", text, "Period that the event is about."),
  described("settlement_sources", json, "Sources that settle the event."),
  described("last_updated_ts", timestamp, "When the event was last updated."),
];

export const seriesColumns = [
  described("ticker", text, "Unique series ticker."),
  described("title", text, "Series title."),
  described("category", text, "Series category."),
  described("frequency", text, "How often events of the series recur."),
  described("fee_type", text, "Fee structure of the series."),
  described("fee_multiplier", numeric, "Factor applied to the fees."),
  described("tags", json, "Subjects of the series."),
  described("settlement_sources", json, "Sources that settle its markets."),
  described("contract_url", text, "Address of the contract filing."),
  described("contract_terms_url", text, "Address of the contract terms."),
  described("last_updated_ts", timestamp, "When the series was last updated."),
];

export const tradeColumns = [
  described("trade_id", text, "Unique trade identifier."),
  described("ticker", text, "Ticker of the traded market."),
  described("created_time", timestamp, "When the trade was executed."),
  described("count", numeric, "Number of contracts in the trade.", "count_fp"),
  described("yes_price", numeric, "Yes-side execution price in dollars.", "yes_price_dollars"),
  described("no_price", numeric, "No-side execution price in dollars.", "no_price_dollars"),
  described("taker_side", text, "Outcome that the taker traded."),
  described("taker_book_side", text, "Side of the order book that the taker was on."),
  described("is_block_trade", flag, "Whether it was a block trade."),
];

const CANDLE_POINTS = Object.entries({
  open: "Opening",
  high: "Highest",
  low: "Lowest",
  close: "Closing",
});

/** Kalshi's answer does not contain the first three columns. The connector adds their values. */
export const candlestickColumns = [
  described("market_ticker", text, "Ticker of the market."),
  described("series_ticker", text, "Ticker of the market's series."),
  described("period_end", timestamp, "End of the interval."),
  ...CANDLE_POINTS.map(([point, word]) =>
    described(point, numeric, `${word} trade price in dollars.`, `price.${point}_dollars`),
  ),
  described("mean", numeric, "Mean trade price in dollars.", "price.mean_dollars"),
  described(
    "previous",
    numeric,
    "Previous interval reference price in dollars.",
    "price.previous_dollars",
  ),
  ...["bid", "ask"].flatMap((side) =>
    CANDLE_POINTS.map(([point, word]) =>
      described(
        `yes_${side}_${point}`,
        numeric,
        `${word} best Yes ${side} in dollars.`,
        `yes_${side}.${point}_dollars`,
      ),
    ),
  ),
  described("volume", numeric, "Contracts traded during the interval.", "volume_fp"),
  described(
    "open_interest",
    numeric,
    "Open interest at the end of the interval.",
    "open_interest_fp",
  ),
];
