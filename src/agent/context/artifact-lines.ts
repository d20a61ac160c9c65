/**
 * Describes an attached artifact to the model: how to edit it, and which part the user is looking
 * at.
 */
import { listOrEmpty } from "../../base/untyped-values.ts";
import {
  labelled,
  labelledJson,
  labelledList,
  recordOf,
  textOf,
  type Fields,
  type Lines,
} from "./item-fields.ts";

export function artifactLines(metadata: Fields): Lines {
  const code = textOf(metadata["code"]);
  return [
    labelled("Artifact ID", metadata["artifactId"]),
    formatLine(metadata["artifactFormat"]),
    labelledList(
      "Linked visualizations",
      listOrEmpty(metadata["visualizations"]).map(visualizationName),
    ),
    ...focusLines(metadata),
    labelledJson("Parameters", metadata["parameters"]),
    labelledJson("Current parameter values", metadata["currentParameterValues"]),
    code && `Current code:\n\`\`\`tsx\n${code}\n\`\`\``,
  ];
}

function formatLine(format: unknown): string {
  switch (format) {
    case "kapp":
      return "This artifact already exists, so edit it in place: load the `kelto-artifacts` skill, inspect the artifact with `kelto artifact get` and edit its elements with `kelto artifact elements`.";
    case "legacy_kapp":
      return "This artifact uses the retired manifest format and must be rebuilt as an element-document artifact: load the `kelto-artifacts` skill and rebuild it with `kelto artifact create`. Do not use React artifact editing commands.";
    case "react":
      return "This is a historical React artifact, and React-code authoring is retired. Preserve it for reading; when the user asks for changes, rebuild it as a new element-document artifact with the `kelto-artifacts` skill and `kelto artifact create`.";
    default:
      return "This artifact already exists. Inspect its current format, then edit it in place on follow-up iterations instead of creating a new one.";
  }
}

function visualizationName(visualization: unknown): string | undefined {
  const { alias, name, visualizationId } = recordOf(visualization) ?? {};
  return textOf(alias) ?? textOf(name) ?? textOf(visualizationId);
}

function focusLines(metadata: Fields): Lines {
  const id = textOf(metadata["focusedVisualizationId"]);
  if (!id) return [];
  return [
    `Focused visualization: ${textOf(metadata["focusedVisualizationName"]) ?? id} (ID: ${id})`,
    labelled("Focused artifact element ID", metadata["focusedElementId"]),
    "Scope your analysis to this visualization unless the user asks to broaden it. Inspect its current spec and bound data before you answer.",
  ];
}
