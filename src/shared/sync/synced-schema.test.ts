import { expect, it } from "vitest";
import { syncedSchema } from "./synced-schema.ts";

it("names tables and columns in snake case on the server", () => {
  const { artifactVersions, datasets, repositories } = syncedSchema.tables;
  expect(artifactVersions).toMatchObject({
    serverName: "artifact_versions",
    columns: {
      kAppDefinition: { serverName: "k_app_definition" },
      organizationId: { serverName: "organization_id" },
    },
  });
  expect(repositories.columns.s3Key).toMatchObject({ serverName: "s3_key" });
  expect(datasets.columns.name).toMatchObject({ serverName: "dataset_name" });
  expect(datasets).not.toHaveProperty("serverName");
});
