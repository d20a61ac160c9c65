import { expect, it } from "vitest";
import { isDatabricksWorkspaceHost } from "./databricks-hosts.ts";

it("accepts only plain host names on Databricks' workspace domains", () => {
  const workspaces = ["dbc-1.cloud.databricks.com", " HTTPS://A.b.GCP.databricks.com// "];
  const lookAlikes = ["/", "#", "?", "\\", "@", ":1", "\n"].map(
    (mark) => `other.example${mark}.cloud.databricks.com`,
  );
  const others = [
    "",
    ".cloud.databricks.com",
    "xcloud.databricks.com",
    "a.cloud.databricks.com.example",
    "a.azuredatabricks.net",
  ];
  expect([...workspaces, ...lookAlikes, ...others].filter(isDatabricksWorkspaceHost)).toEqual(
    workspaces,
  );
});
