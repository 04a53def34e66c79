// Reads and changes for which accounts the agent sorts the user's mail into to-dos, if any.

import { taggedLog } from '#main/foundation/tagged-log.ts'
import { isRecord } from '#shared/outside-values.ts'
import { filledText, omitUndefined, type WireRecord, wireList } from '#shared/read-fields.ts'
import type { SortSettings } from '#shared/types/agent-home.ts'
import type { HomeContext } from '../home/home-context.ts'

const SETTINGS = '/api/vu-zodar/settings'

const log = taggedLog('[AgentHome]')

export const sortSettingsOperations = ({ requests }: HomeContext) => {
  let lastChange: Promise<unknown> = Promise.resolve()

  const change = async ({ autoSortEnabled, triageDisabledAccounts }: Partial<SortSettings>) => {
    const body = omitUndefined({
      auto_sort_enabled: autoSortEnabled,
      triage_disabled_accounts: triageDisabledAccounts,
    })
    const settings = _parseSortSettings(await requests.put(SETTINGS, body))
    log.info('sort settings updated', {
      autoSort: settings.autoSortEnabled,
      disabledAccounts: settings.triageDisabledAccounts.length,
    })
    return settings
  }

  return {
    /**
     * Waits for a running change: the dialog that has sent it may be closed by then, and nobody else would see the
     * result.
     */
    async getSortSettings(): Promise<SortSettings> {
      await Promise.allSettled([lastChange])
      return _parseSortSettings(await requests.get(SETTINGS))
    },

    /** Changes only the given settings. Returns the settings as the server has them now. */
    updateSortSettings(patch: Partial<SortSettings>): Promise<SortSettings> {
      const changed = change(patch)
      lastChange = changed
      return changed
    },
  }
}

const _parseSortSettings = ({ status = 0, message, settings }: WireRecord): SortSettings => {
  if (status !== 0)
    throw new Error(`vu-zodar settings envelope status:${status} message:${filledText(message) ?? 'none'}`)
  if (!isRecord(settings)) throw new Error('vu-zodar settings response missing settings doc')
  return {
    autoSortEnabled: settings.auto_sort_enabled !== false,
    triageDisabledAccounts: wireList(settings.triage_disabled_accounts).flatMap(id => filledText(id) ?? []),
  }
}
