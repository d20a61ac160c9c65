/** Kalshi's sources. The key of a source is also the name of the list in Kalshi's answer. */
import type { DcpSourceDocumentation, DcpTabularSchema } from "../../contract/source-definition.ts";
import { type Column, declaredSchema } from "../frame/columns.ts";
import { count, documentation, join, sum } from "../frame/documentation.ts";
import type { SourceTexts } from "../frame/source-definitions.ts";
import {
  candlestickColumns,
  eventColumns,
  marketColumns,
  seriesColumns,
  tradeColumns,
} from "./columns.ts";

/**
 * Couples what is needed to request a source with what describes its rows. In the entries below,
 * `columns` and `schema` are built from the same array; giving them different ones would let the
 * rows drift away from the declared schema.
 */
export interface KalshiSource extends SourceTexts {
  readonly columns: readonly Column[];
  /**
   * Declared from the columns plus the names of those that tell rows apart. One name is enough for
   * a market, event, series or trade. Candles need `market_ticker` and `period_end` together,
   * because all candles of a run share the market.
   */
  readonly schema: DcpTabularSchema;
  /**
   * In a `sum`, the first name is the measure and the second the column it adds up:
   * `trading_volume` adds up `volume`. A `join` names the own column, the other source's key and
   * the column there, so an event's `series_ticker` is matched with `ticker` in `series`. These
   * names are plain strings, so renaming a source or a column means changing them by hand.
   */
  readonly documentation: DcpSourceDocumentation;
  /** Absent for candlesticks, which come in one answer. */
  readonly listing?: { readonly path: string; readonly pageSize?: number };
}

/**
 * Shared by the documentation of all the sources, so a new value marks every one of them as
 * changed, even if only one text was edited.
 */
const revision = "2026-07-19.1";
/**
 * Used for the reference links alone. The paths appended to it are those of the documentation
 * pages and differ from the request paths: events are documented under `/events/get-events` but
 * listed from `/events`.
 */
const DOCS = "https://docs.kalshi.com/api-reference";

/**
 * The keys have to agree with the switch in `normalizeKalshiInput`. A source added here without a
 * case there would fall into its default branch and be refused unless both a series and a market
 * ticker are given. The key type is plain `string`, so the compiler does not point out a misspelt
 * key. Page sizes differ by listing: 1,000 for markets and trades, 200 for events, and none for
 * series. The figure of 5000 candles in the candlesticks notes is written out as text, so it has
 * to be edited along with `MAX_CANDLES`.
 */
export const kalshiSources: Readonly<Record<string, KalshiSource>> = {
  markets: {
    label: "Markets",
    description: "Kalshi prediction markets with live prices, volume, and open interest.",
    notes:
      "Snapshot of Kalshi markets with dollar prices parsed to numbers. Filter by series ticker, event ticker, status, or an explicit ticker list. Join to events on event_ticker.",
    listing: { path: "/markets", pageSize: 1_000 },
    columns: marketColumns,
    schema: declaredSchema(marketColumns, ["ticker"]),
    documentation: documentation({
      revision,
      dataset:
        "One row per Kalshi prediction market, including lifecycle timing, outcome structure, live order-book prices, volume, open interest, and settlement details.",
      reference: ["Kalshi Markets API", `${DOCS}/market/get-markets`],
      measures: [
        count("market_count", "Number of Kalshi markets."),
        sum("trading_volume", "volume", "Total contracts traded across markets."),
        sum("open_interest", "open_interest", "Total open contract interest across markets."),
      ],
      joins: [
        join(
          "event_ticker",
          "events",
          "event_ticker",
          "Links each market to its parent Kalshi event.",
        ),
      ],
    }),
  },
  events: {
    label: "Events",
    description: "Kalshi events grouping related markets.",
    notes:
      "Snapshot of Kalshi events. Join to markets on event_ticker and to series on series_ticker.",
    listing: { path: "/events", pageSize: 200 },
    columns: eventColumns,
    schema: declaredSchema(eventColumns, ["event_ticker"]),
    documentation: documentation({
      revision,
      dataset:
        "One row per Kalshi event, grouping related prediction markets under a shared category, strike, settlement-source, and collateral structure.",
      reference: ["Kalshi Events API", `${DOCS}/events/get-events`],
      measures: [count("event_count", "Number of Kalshi events.")],
      joins: [
        join(
          "series_ticker",
          "series",
          "ticker",
          "Links each event to its recurring Kalshi series.",
        ),
      ],
    }),
  },
  series: {
    label: "Series",
    description: "Kalshi series metadata including category and fees.",
    notes:
      "Full listing of Kalshi series (recurring market templates). Optionally filter by category. Join to events on series_ticker.",
    listing: { path: "/series" },
    columns: seriesColumns,
    schema: declaredSchema(seriesColumns, ["ticker"]),
    documentation: documentation({
      revision,
      dataset:
        "One row per Kalshi series, the recurring template that organizes related events and defines category, frequency, fees, settlement sources, and contract terms.",
      reference: ["Kalshi Series API", `${DOCS}/market/get-series-list`],
      measures: [count("series_count", "Number of Kalshi series.")],
    }),
  },
  trades: {
    label: "Trades",
    description: "Executed Kalshi trades over a rolling time window.",
    notes:
      "Public trade tape over a rolling relative window fetched on every refresh. Optionally filter to a single market ticker. Join to markets on ticker.",
    listing: { path: "/markets/trades", pageSize: 1_000 },
    columns: tradeColumns,
    schema: declaredSchema(tradeColumns, ["trade_id"]),
    documentation: documentation({
      revision,
      dataset:
        "One row per executed Kalshi trade within the selected rolling window, including market, execution time, contract count, outcome prices, taker side, and block-trade status.",
      reference: ["Kalshi Trades API", `${DOCS}/market/get-trades`],
      measures: [
        count("trade_count", "Number of executed trades."),
        sum("contracts_traded", "count", "Number of contracts represented by executed trades."),
      ],
      joins: [join("ticker", "markets", "ticker", "Links each execution to its Kalshi market.")],
    }),
  },
  candlesticks: {
    label: "Candlesticks",
    description: "OHLC price history for a single Kalshi market over a rolling window.",
    notes:
      "Price candlesticks for one market over a rolling relative window. Requires both the series ticker and the market ticker. Keep window divided by period at or below 5000 candles.",
    columns: candlestickColumns,
    schema: declaredSchema(candlestickColumns, ["market_ticker", "period_end"], ["series_ticker"]),
    documentation: documentation({
      revision,
      dataset:
        "One row per candlestick interval for a selected Kalshi market, including trade-price OHLC, Yes bid and ask OHLC, volume, and open interest.",
      reference: ["Kalshi Candlesticks API", `${DOCS}/market/get-market-candlesticks`],
      measures: [sum("candle_volume", "volume", "Contracts traded across candlestick intervals.")],
      joins: [
        join("market_ticker", "markets", "ticker", "Links each candle to its Kalshi market."),
      ],
    }),
  },
};
