import { describe, expect, it } from "vitest";
import {
  classifyNavigationTarget,
  decideNavigation,
  isRestorableLastUrl,
  marketingSiteRedirect,
  mayOpenExternally,
} from "./navigation-policy.ts";

const PACKAGED = {
  isPackaged: true,
  devPort: "5173",
  entryUrl: "https://auth.kelto.example/desktop",
};
const DEVELOPMENT = { ...PACKAGED, isPackaged: false };

describe("where a link leads", () => {
  it.each([
    ["https://app.kelto.example/reports", "in-window", "in-window"],
    ["http://team.halvex-labs.example/", "in-window", "in-window"],
    ["https://www.halvex.example/pricing", "in-window", "in-window"],
    ["https://www.halvex.example/security/report", "open-external", "open-external"],
    ["https://www.halvex.example/securityx", "in-window", "in-window"],
    ["https://halvex.example/waitlist", "open-external", "in-window"],
    ["https://docs.kelto.example/start", "open-external", "open-external"],
    ["https://docs.halvex-labs.example/", "in-window", "in-window"],
    ["https://clerk.kelto.example/v1", "open-external", "open-external"],
    ["https://some.identity-dev.example/", "open-external", "open-external"],
    ["https://gist.github.com/x", "open-external", "open-external"],
    ["http://chat.openai.com/auth", "open-external", "open-external"],
    ["https://app.kelto.example/sign-in/step", "open-external", "open-external"],
    ["https://app.kelto.example/sign-inside", "in-window", "in-window"],
    ["https://elsewhere.test/", "open-external", "open-external"],
    ["http://elsewhere.test/", "block", "block"],
    ["mailto:hello@kelto.example", "open-external", "open-external"],
    ["http://localhost:5173/reports", "block", "in-window"],
    ["http://branch.localhost:5173/", "block", "in-window"],
    ["http://127.0.0.1:9/login", "block", "open-external"],
    // Links with other schemes could start any program, whatever their host is.
    ["zoommtg://app.kelto.example/join", "block", "block"],
    ["file:///etc/passwd", "block", "block"],
    ["javascript:alert(1)", "block", "block"],
    ["https://kelto.example.evil.test/", "open-external", "open-external"],
    ["no address", "block", "block"],
  ])(
    "the decision about %s is '%s' in packaged builds, and '%s' in development",
    (url, packaged, development) => {
      expect(classifyNavigationTarget(url, PACKAGED)).toBe(packaged);
      expect(classifyNavigationTarget(url, DEVELOPMENT)).toBe(development);
      expect(mayOpenExternally(url, PACKAGED)).toBe(packaged !== "block");
    },
  );

  it("shows sign-in pages in the window during a sign-in, and other sites in the system browser", () => {
    const decide = (url: string) => decideNavigation(url, { isPackaged: true, isSigningIn: true });
    expect(decide("https://app.kelto.example/login")).toBe("in-window");
    expect(decide("https://docs.kelto.example/login")).toBe("in-window");
    expect(decide("https://elsewhere.test/login")).toBe("open-external");
  });

  it.each([
    ["https://kelto.example/", true],
    ["https://www.kelto.example/security", true],
    ["https://www.kelto.example/desktopx", true],
    ["https://www.kelto.example/desktop/done", false],
    ["https://www.halvex.example/pricing", false],
    ["https://app.kelto.example/", false],
  ])("shows the entry page in place of %s: %s", (url, isRedirected) => {
    expect(marketingSiteRedirect(url, PACKAGED)).toBe(isRedirected ? PACKAGED.entryUrl : undefined);
    expect(marketingSiteRedirect(url, DEVELOPMENT)).toBeUndefined();
  });
});

describe("the page of the next launch", () => {
  it.each([
    ["https://team.kelto.example/reports?a=1", true, false],
    ["https://team.kelto.example/loginx", false, false],
    ["https://team.kelto.example/onboarding/2", false, false],
    ["https://auth.kelto.example/desktop", false, false],
    ["https://www.kelto.example/reports", false, false],
    ["https://elsewhere.test/", false, false],
    ["http://localhost:5173/reports", false, true],
    ["http://localhost:5173/desktop", false, true],
    ["http://localhost:5173/desktop-auth?ticket=1", false, false],
    ["http://localhost:5174/reports", false, false],
    ["http://localhost/reports", false, false],
  ])(
    "the next launch can reopen %s: %s in packaged builds, %s in development",
    (url, packaged, development) => {
      expect(isRestorableLastUrl(url, PACKAGED)).toBe(packaged);
      expect(isRestorableLastUrl(url, DEVELOPMENT)).toBe(development);
    },
  );
});
