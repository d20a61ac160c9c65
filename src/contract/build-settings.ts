/**
 * The values that are set when the application is bundled, such as the product's web domain. Every
 * process and the window's bridge script read them. Tests bundle with values of their own.
 */
export interface BuildSettings {
  readonly version: string;
  /** False if a developer runs the application from a checkout. */
  readonly isPackaged: boolean;
  /** The company's first web domain. For its special sub-domains see `web-origins.ts`. */
  readonly makerDomain: string;
  /** The company's second web domain. Only its sub-domain `www` is special. */
  readonly makerSecondDomain: string;
  /** The product's web domain. It has the same special sub-domains as `makerDomain`. */
  readonly productDomain: string;
  /** The port on localhost where developers serve the page that the application opens first. */
  readonly devEntryPort: number;
  readonly identityProvider: {
    /** The identity provider's development instances are sub-domains of this domain. */
    readonly instanceDomain: string;
    readonly scriptHost: string;
    readonly telemetryHost: string;
  };
  /** Hosts outside our own domains that the product's pages may use. */
  readonly pageHosts: {
    readonly botChallenge: string;
    /** The sub-domains of this domain store uploads. */
    readonly objectStoreDomain: string;
    /** This host and its sub-domains store uploads. */
    readonly storage: string;
    readonly uiInspection: string;
    /** This and the next two hosts are used only in development builds. */
    readonly scriptCdn: string;
    readonly analyticsIntake: string;
    readonly analyticsAssets: string;
  };
  /** The address (DSN) to which crash reports are sent. Empty: none are sent. */
  readonly crashReportDsn: string;
  /** The address and the key for sending analytics events. Empty: none are sent. */
  readonly analyticsCaptureUrl: string;
  readonly analyticsWriteKey: string;
  /** The OpenCode release that development builds download, but only if both digests are set. */
  readonly opencodeRelease: {
    readonly downloadUrl: string;
    readonly digests: Readonly<
      Record<
        `${"darwin" | "linux"}-${"arm64" | "x64"}`,
        { readonly archiveSha256: string; readonly binarySha256: string }
      >
    >;
  };
  /** This application's OAuth client at Google. Empty in builds that cannot sign in to BigQuery. */
  readonly bigQueryOAuthClientId: string;
  readonly bigQueryOAuthClientSecret: string;
  /** Absent for builds that do not update themselves. */
  readonly updateFeed?: {
    /** The HTTPS address that tells the newest version. */
    readonly url: string;
    /** The Ed25519 key that checks updates: SPKI in base64, from `dev/release/sign-update.ts`. */
    readonly publicKey: string;
  };
}

/** Set by the bundler. Not defined if the source files run without bundling. */
declare const KELTO_BUILD_SETTINGS: Partial<BuildSettings> | undefined;

export const buildSettings: BuildSettings = {
  version: "0.0.0",
  isPackaged: false,
  makerDomain: "halvex.example",
  makerSecondDomain: "halvex-labs.example",
  productDomain: "kelto.example",
  devEntryPort: 4321,
  identityProvider: {
    instanceDomain: "identity-dev.example",
    scriptHost: "scripts.identity.example",
    telemetryHost: "telemetry.identity.example",
  },
  pageHosts: {
    botChallenge: "challenge.example",
    objectStoreDomain: "objects.example",
    storage: "storage.example",
    uiInspection: "inspection.example",
    scriptCdn: "cdn.example",
    analyticsIntake: "intake.analytics.example",
    analyticsAssets: "assets.analytics.example",
  },
  crashReportDsn: "",
  analyticsCaptureUrl: "",
  analyticsWriteKey: "",
  bigQueryOAuthClientId: "",
  bigQueryOAuthClientSecret: "",
  opencodeRelease: {
    downloadUrl: "https://github.com/anomalyco/opencode/releases/download",
    digests: {
      "darwin-arm64": {
        archiveSha256: "fa643f93401c13508d8d513780e54ce9cc01203d501114be9b88d62408b8101f",
        binarySha256: "a3c45d4e1d6620b436851f1ef6b25c71befcf06a382e279a1eb1c2196424395e",
      },
      "darwin-x64": {
        archiveSha256: "a24bf10499382f8855e19d2a081b8683e4ab99c7c2affb32dc89b17c8a00ccd6",
        binarySha256: "5c944e90c2b3ac6bf6c9425b40b670b9950a0d4a3c0e6775470b93afc6c3dd6e",
      },
      "linux-arm64": {
        archiveSha256: "568461b7d4d8c19865c97e9a1102e613049c6039d01fe772154de873c1865840",
        binarySha256: "7c6e67883fcb230b7d4cb1bfea821756ed8b320c1fb44e9c36c8e7fc8725826b",
      },
      "linux-x64": {
        archiveSha256: "3046e0404fdc60fb80307e7a47824ba07477364178a4d09baa8548496dd6d43b",
        binarySha256: "513f500a1a5ea1dc7d865547ac87b32a8936334e8d5abd5b3ff585c45a170080",
      },
    },
  },
  ...(typeof KELTO_BUILD_SETTINGS === "undefined" ? {} : KELTO_BUILD_SETTINGS),
};
