// Opens the mail screen without its components, with the real stores and mailbox service.

import { expect } from 'vitest'
import { effectScope, nextTick, ref } from 'vue'
import type { AgentDock } from '#renderer/core/ports/agent-dock.ts'
import { createShellIntentBus } from '#renderer/core/ports/shell-intents.ts'
import type { ShellMode } from '#renderer/core/shell-host.ts'
import { useMail } from '#renderer/mail/mail-facade.ts'
import type { AgentAttach } from '#renderer/mail/use-agent-attach.ts'
import { createWorkspace } from '#renderer/mail/workspace/workspace.ts'
import { afterUse } from '../after-use.ts'
import { createMailbox } from '../mailbox/open-mailbox.ts'
import { openStores } from './open-stores.ts'

/** Opens the screen with empty accounts. `settle` waits for the list of accounts and for the list of mail. */
export const openWorkspace = async (
  dock: AgentDock | null = null,
  agentAttach: AgentAttach | null = null,
) => {
  const world = await createMailbox({ messagesPerMailbox: 0, longPollOptions: { enabled: false } })
  const [gmail, outlook] = [world.mail.of('gmail'), world.mail.of('outlook')]
  for (const mailbox of [gmail, outlook]) for (const { id } of mailbox.messages) mailbox.remove(id)
  await world.open()
  const main = openStores(world)
  const shell = {
    activeMode: ref<ShellMode>('mail'),
    isCommandPaletteOpen: ref(false),
    setComposerDismiss: () => () => {},
    closeOverlays() {},
    redirectCount: ref(0),
  }
  const intents = createShellIntentBus()
  const scope = effectScope()
  afterUse(() => scope.stop())
  const workspace = scope.run(() => createWorkspace({ shell, intents, dock, agentAttach }))
  if (!workspace) throw new Error('The scope has ended')
  const { store } = workspace

  return {
    world,
    main,
    shell,
    intents,
    workspace,
    store,
    gmail,
    outlook,

    /** Syncs delivered mail into the cache, and into the list if it shows that folder. */
    async sync({ accountId }: Readonly<{ accountId: string }>, folderId: string): Promise<void> {
      await workspace.waitForFirstView()
      await useMail().updateFolder({ accountId, folderId })
      await store.reloadListFromCache()
    },

    async settle(): Promise<void> {
      await workspace.waitForFirstView()
      await nextTick()
      await expect.poll(() => store.listLoading || store.windowLaneBusy || store.detailLoading).toBe(false)
    },
  }
}
