/**
 * Service loaders for a test. Services that the test does not pass in fail to load, except for the
 * install marker.
 */
import type { ServiceLoaders } from "../shell-state.ts";

export function testLoaders(given: Partial<ServiceLoaders> = {}): ServiceLoaders {
  return {
    installMarker: async () => ({
      decideLaunch: () => ({ action: "continue" }),
      consume: async () => {},
    }),
    rpcServer: leftOut,
    builtInPlugin: leftOut,
    agentServer: leftOut,
    aiTracing: leftOut,
    warehouseHost: leftOut,
    sandboxHost: leftOut,
    updater: leftOut,
    ...given,
  };
}

const leftOut = () => Promise.reject(new Error("This test leaves that part out"));
