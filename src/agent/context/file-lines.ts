/** Describes an attached file on the disk to the model. */
import {
  CSV_AUTHORITY_RULE,
  CSV_INSPECTION_LINE,
  CSV_PREVIEW_WARNING,
  csvLoadCommand,
  isCsvFile,
} from "./csv-files.ts";
import { recordOf, textOf, type Fields, type Lines } from "./item-fields.ts";

export function fileLines(item: Fields, path: string): Lines {
  const title = textOf(item["title"]) ?? "";
  const { fileName, fileType } = recordOf(item["metadata"]) ?? {};
  if (!isCsvFile(textOf(fileName) ?? title, path, textOf(fileType))) {
    return [
      `Local path: ${path}`,
      "This file is available on disk. Access it with Bash, Read or other file tools.",
    ];
  }
  const input = { storedPath: path, displayName: title, hasHeaders: true };
  return [
    `Local path: ${path}`,
    "This file is available on disk for the local CSV DCP connector. Use this exact path when loading it.",
    CSV_PREVIEW_WARNING,
    CSV_AUTHORITY_RULE,
    `Lazy-load rows with: ${csvLoadCommand("local", input, title)}.`,
    CSV_INSPECTION_LINE,
  ];
}
