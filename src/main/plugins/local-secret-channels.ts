/**
 * Lets the page list and change the stored credentials of plugins. Changes run one after the other;
 * listing does not wait for them.
 */
import { Schema } from "effect";
import { limitConcurrency } from "../../base/concurrency-limit.ts";
import { DcpError } from "../../contract/desktop-contract/errors.ts";
import {
  DcpLocalSecretRemoveInputSchema,
  DcpLocalSecretUpsertInputSchema,
  DcpSecretHostApprovalSetInputSchema,
} from "../../contract/desktop-contract/plugin-secrets.ts";
import { handleRequest, NoPayload } from "../channels/channel-handlers.ts";
import { isTrustedSender } from "../channels/trusted-sender.ts";
import type { ShellState } from "../shell-state.ts";

const secrets = () => import("../../dcp-host/local-secrets.ts");

export function registerLocalSecretChannels(shell: ShellState): void {
  const channels = shell.desktop.pageChannels;
  const enqueueDcpSecretChange = limitConcurrency(1);

  handleRequest(channels, "listDcpLocalSecrets", NoPayload, async () =>
    (await secrets()).listDcpLocalSecrets(),
  );
  handleRequest(channels, "upsertDcpLocalSecret", DcpLocalSecretUpsertInputSchema, (input) =>
    enqueueDcpSecretChange(async () => (await secrets()).upsertDcpLocalSecret(input)),
  );
  handleRequest(channels, "removeDcpLocalSecret", DcpLocalSecretRemoveInputSchema, ({ handle }) =>
    enqueueDcpSecretChange(async () => {
      (await secrets()).removeDcpLocalSecret(handle);
      return { ok: true };
    }),
  );
  handleRequest(channels, "setDcpSecretHostApproval", Schema.Unknown, (payload, sender) => {
    if (!isTrustedSender(shell, sender)) {
      throw new DcpError({
        reason: "PermissionError",
        message: "Secret host approvals require the trusted desktop admin surface.",
      });
    }
    const input = Schema.decodeUnknownSync(DcpSecretHostApprovalSetInputSchema)(payload);
    return enqueueDcpSecretChange(() => setApprovalAsAdministrator(input));
  });
}

async function setApprovalAsAdministrator(input: typeof DcpSecretHostApprovalSetInputSchema.Type) {
  const { authorizeDcpSecretHostApproval } =
    await import("../../warehouse/cloud-work/connection/secret-approval.ts");
  const { actorId } = await authorizeDcpSecretHostApproval();
  const { setDcpSecretHostApproval } = await secrets();
  return setDcpSecretHostApproval({ ...input, actorId, authorization: "server_verified_admin" });
}
