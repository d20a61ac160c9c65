/**
 * The rules as the connector carries them. Two programs compare that text letter by letter, and a bundler
 * renames variables in each as it needs, so `dev/bundle.ts` puts one text into all bundles.
 */
import { csvRules } from "./csv-rules.ts";

export const csvRulesText = String(csvRules);
