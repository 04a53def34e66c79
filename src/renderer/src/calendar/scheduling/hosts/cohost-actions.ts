// Loads the hosts of the edited link, and sends their invitations again.

import { watch } from 'vue'
import { whenServersAnswerAgain } from '#renderer/composables/network-status.ts'
import type { PanelContext } from '../panel-context.ts'
import type { panelRefresh } from '../panel-refresh.ts'

export const cohostActions = ({
  user,
  state,
  editor,
  roster,
  cohostV2,
  readEventType,
  actions,
}: PanelContext<typeof panelRefresh>) => {
  // Covers saving the link as well as changes to its hosts. An answer that was read before such a
  // change must not replace its result.
  const isBusy = (): boolean => state.savingType || state.hostMutationBusy

  /** Reads the edited link again, and applies the answer unless the link or the editor has changed meanwhile. */
  const rereadEdited = async (id: string): Promise<'read' | 'failed' | 'overtaken'> => {
    const isNewest = user.fenceLatest('editedHosts')
    const areTypesSame = actions.fenceEventTypes()
    const fresh = await readEventType(id)
    // Checked before a missing answer is, so the failure of an outdated request is not reported
    // for the link that is open now.
    if (!isNewest() || !areTypesSame() || editor.editingTypeId !== id || isBusy()) return 'overtaken'
    if (!fresh) return 'failed'
    actions.applyHostUpdate(fresh)
    return 'read'
  }

  const loadEditorRoster = async (id: string): Promise<void> => {
    state.rosterLoadFailed = false
    // An overtaken read sets no error, since its result no longer matters.
    if ((await rereadEdited(id)) === 'failed') state.rosterLoadFailed = true
  }
  // Gives null while there is no session or the newer co-hosts are off, so reopening the same link
  // changes the value and loads its hosts again.
  watch(
    () => (cohostV2.value && editor.hasSession ? editor.editingTypeId : null),
    id => id && void loadEditorRoster(id),
  )
  whenServersAnswerAgain(() => {
    if (state.rosterLoadFailed && editor.editingTypeId) void loadEditorRoster(editor.editingTypeId)
  })

  return {
    async resendCohost(hostKey: string): Promise<void> {
      const id = editor.editingTypeId
      if (!id || isBusy()) return
      const { host, reread } = await roster.resend(id, hostKey)
      // The returned host is shown first; the whole link is read again only if the roster asks for
      // it.
      if (host) actions.patchHost(id, host)
      if (reread) await rereadEdited(id)
    },

    async copyCohostLink(hostKey: string): Promise<void> {
      const id = editor.editingTypeId
      if (!id || isBusy()) return
      const { reread } = await roster.copyInviteLink(id, hostKey)
      // Checked again because a save may have started while the link was being copied.
      if (reread && !isBusy()) await rereadEdited(id)
    },
  }
}
