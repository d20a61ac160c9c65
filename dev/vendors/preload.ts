/**
 * Loaded into a Node.js program before its own code, so that it connects to the stand-ins instead
 * of the vendors. See `server.ts`.
 */
import { leadToLoopback } from "./lead-to-loopback.ts";

leadToLoopback(process.env["VENDOR_DOMAINS"]?.split(",") ?? [], Number(process.env["VENDOR_PORT"]));
