/**
 * The source text of `csvRules`, which becomes a part of the CSV connector. Two programs compare
 * this text character by character. A bundler would rename variables differently in each of them,
 * so `dev/bundle.ts` puts the same text into all bundles.
 */
import { csvRules } from "./csv-rules.ts";

export const csvRulesText = String(csvRules);
