// What the window shows at the moment, such as "compose.open": commands are available by it.

import { onScopeDispose, reactive, type WatchSource, watch } from 'vue'

export type ContextKey =
  | 'mode.mail'
  | 'mail.hasSelection'
  | 'mail.hasBulkSelection'
  | 'mail.hasAnyMailSelection'
  | 'mail.hasOpenEmail'
  | 'mail.reader.open'
  | 'mail.forwardToDezarud.open'
  | 'compose.open'
  | 'compose.attachSource.open'
  | 'compose.translatePreview.open'
  | 'aiWrite.open'
  | 'send.undoPending'
  | 'commandPalette.open'
  | 'shortcuts.open'
  | 'settings.open'
  | 'search.open'
  | 'agent.file.open'
  | 'agent.todoNav'

export type ContextSnapshot = Readonly<{ has(key: ContextKey): boolean }>

const holders = reactive(new Map<ContextKey, number>())

export const pushContext = (key: ContextKey): void => void holders.set(key, (holders.get(key) ?? 0) + 1)

export const popContext = (key: ContextKey): void => {
  const left = (holders.get(key) ?? 0) - 1
  if (left > 0) holders.set(key, left)
  else holders.delete(key)
}

export const snapshotContext = (): ContextSnapshot => new Set(holders.keys())

/** Holds the context while `active` is true, or as long as the component lives. */
export const useKeymapContext = (key: ContextKey, active: WatchSource<boolean> = () => true): void => {
  let isHeld = false
  const hold = (wanted: boolean) => {
    if (wanted === isHeld) return
    isHeld = wanted
    if (wanted) pushContext(key)
    else popContext(key)
  }
  watch(active, hold, { immediate: true, flush: 'sync' })
  onScopeDispose(() => hold(false))
}
