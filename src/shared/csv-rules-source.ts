/**
 * The source text of `csvRules`, which becomes a part of the CSV connector. The main process and
 * the sandbox process both compare an installed connector with this text. A bundler would rename
 * variables differently in the two programs, so `dev/bundle.ts` puts the same text into all
 * bundles.
 */
import { csvRules } from "./csv-rules.ts";

export const csvRulesText = String(csvRules);
