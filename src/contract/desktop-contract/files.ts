/** Records about the application, files that the user picks, archives, and the local cache. */
import { Schema } from "effect";
import {
  HttpUrlString,
  NonEmptyString,
  NonNegativeInt,
  OptionalText,
  SafePathString,
  TextOrNull,
} from "./fields.ts";

/** The largest piece of a cached file that one request may ask for. */
export const MAX_LOCAL_CACHE_RANGE_READ_BYTES = 33_554_432;

export const DesktopInfoSchema = Schema.Struct({
  platform: NonEmptyString,
  arch: NonEmptyString,
  version: NonEmptyString,
  /** The URL scheme that opens this application. */
  desktopProtocol: OptionalText,
});

export const AnalyticsIdentitySchema = Schema.Struct({ distinctId: NonEmptyString });

export const SuccessResultSchema = Schema.Struct({ success: Schema.Boolean });

export const LocalCsvFileSelectionSchema = Schema.Struct({
  localHandle: NonEmptyString,
  displayName: NonEmptyString,
  sizeBytes: NonNegativeInt,
  rowCount: NonNegativeInt,
  checksum: NonEmptyString,
  columnSchema: Schema.Array(Schema.Struct({ name: NonEmptyString, type: NonEmptyString })),
});

export const BindLocalCsvDatasetInputSchema = Schema.Struct({
  localHandle: NonEmptyString,
  organizationId: NonEmptyString,
  datasetId: NonEmptyString,
});

export const BindDcpCsvNodeInputSchema = Schema.Struct({
  localHandle: NonEmptyString,
  organizationId: NonEmptyString,
  nodeId: NonEmptyString,
  versionId: NonEmptyString,
});

export const PrepareLocalContextFileInputSchema = Schema.Struct({
  sourcePath: SafePathString,
  displayName: OptionalText,
});

export const LocalContextFileSchema = Schema.Struct({
  localHandle: NonEmptyString,
  displayName: NonEmptyString,
  sizeBytes: NonNegativeInt,
});

export const PrepareSqlHistoryZipInputSchema = Schema.Struct({
  sourcePath: SafePathString,
  displayName: OptionalText,
});

export const SqlHistoryImportSchema = Schema.Struct({
  importId: NonEmptyString,
  importDir: SafePathString,
  archivePath: SafePathString,
  manifestPath: SafePathString,
  displayName: NonEmptyString,
  sizeBytes: NonNegativeInt,
  queryCount: NonNegativeInt,
  status: Schema.Literal("pending_index"),
});

/** The input is the URL itself, not a record. */
export const OpenExternalUrlInputSchema = HttpUrlString;

export const CreateRepoArchiveInputSchema = Schema.Struct({ folderPath: SafePathString });

export const RepoArchiveSchema = Schema.Struct({
  archivePath: SafePathString,
  commitHash: TextOrNull,
  repoName: NonEmptyString,
  fileCount: NonNegativeInt,
  sizeBytes: NonNegativeInt,
});

export const UploadRepoArchiveInputSchema = Schema.Struct({
  archivePath: SafePathString,
  presignedUrl: HttpUrlString,
});

export const UploadRepoArchiveResultSchema = Schema.Struct({
  success: Schema.Boolean,
  error: OptionalText,
});

export const ReadLocalCacheFileRangeInputSchema = Schema.Struct({
  uri: NonEmptyString,
  start: NonNegativeInt,
  end: NonNegativeInt,
});

export const LocalCacheRangeReadResultSchema = Schema.Struct({
  /** The size of the whole file, in bytes. */
  size: NonNegativeInt,
  bytes: Schema.Uint8ArrayFromSelf,
});
