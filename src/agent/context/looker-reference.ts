/**
 * Tells the model which dashboard, Look or Explore of the service Looker the user has attached, and
 * how to fetch it.
 */
import { shellWord } from "../../base/shell-words.ts";
import type { LookerContextMetadata } from "./context-items.ts";
import { recordOf, textOf, type Fields, type Lines } from "./item-fields.ts";

export function lookerLines(item: Fields): Lines {
  const reference =
    referenceOf(recordOf(item["metadata"]) ?? {}) ?? decodeLookerItemId(textOf(item["id"]) ?? "");
  if (!reference) return [];
  return [
    ...referenceLines(reference),
    "This item is only a lightweight reference: resolve it live through the existing Looker skill or proxy. No Looker data is embedded or persisted in it.",
  ];
}

/**
 * Reads the names from an item's id, for items without metadata. The id contains the names as
 * hexadecimal UTF-8.
 */
export function decodeLookerItemId(id: string): LookerContextMetadata | undefined {
  const [prefix, lookerType, ...segments] = id.toLowerCase().split("_");
  if (prefix !== "looker" || segments.length !== (lookerType === "explore" ? 2 : 1)) return;
  const [first, exploreName] = segments.map(decodeHex);
  return referenceOf({
    lookerType,
    dashboardId: first,
    lookId: first,
    modelName: first,
    exploreName,
  });
}

function referenceOf(fields: Fields): LookerContextMetadata | undefined {
  const { lookerType } = fields;
  const dashboardId = textOf(fields["dashboardId"]);
  const lookId = textOf(fields["lookId"]);
  const modelName = textOf(fields["modelName"]);
  const exploreName = textOf(fields["exploreName"]);
  if (lookerType === "dashboard" && dashboardId) return { lookerType, dashboardId };
  if (lookerType === "look" && lookId) return { lookerType, lookId };
  if (lookerType === "explore" && modelName && exploreName) {
    return { lookerType, modelName, exploreName };
  }
  return undefined;
}

function decodeHex(digits: string): string | undefined {
  if (digits.length % 2 !== 0 || !/^[0-9a-f]+$/.test(digits)) return undefined;
  try {
    // Throws if bytes are invalid. `Buffer` itself would silently replace them.
    const strict = new TextDecoder("utf-8", { fatal: true, ignoreBOM: true });
    return strict.decode(Buffer.from(digits, "hex"));
  } catch {
    return undefined;
  }
}

function referenceLines(reference: LookerContextMetadata): Lines {
  switch (reference.lookerType) {
    case "dashboard":
      return [
        "Looker subtype: Dashboard",
        `Dashboard ID: ${reference.dashboardId}`,
        `Retrieve the current dashboard before acting: kelto api looker dashboards.get --dashboard-id ${shellWord(reference.dashboardId)}`,
      ];
    case "look":
      return [
        "Looker subtype: Look",
        `Look ID: ${reference.lookId}`,
        `Retrieve the current Look before acting: kelto api looker looks.get --look-id ${shellWord(reference.lookId)}`,
      ];
    case "explore":
      return [
        "Looker subtype: Explore",
        `Model name: ${reference.modelName}`,
        `Explore name: ${reference.exploreName}`,
        `Retrieve the current Explore before acting: kelto api looker explores.get --model-name ${shellWord(reference.modelName)} --explore-name ${shellWord(reference.exploreName)}`,
      ];
  }
}
