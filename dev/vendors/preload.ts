/** Loaded ahead of a program that is to meet the stand-ins in place of the vendors. See `server.ts`. */
import { leadToLoopback } from "./lead-to-loopback.ts";

leadToLoopback(process.env["VENDOR_DOMAINS"]?.split(",") ?? [], Number(process.env["VENDOR_PORT"]));
