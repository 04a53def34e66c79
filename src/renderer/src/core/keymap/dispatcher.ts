// The one listener for shortcuts. It gets each key before anything on the page does, and runs one command at most.

import { useEventListener, useTimeoutFn } from '@vueuse/core'
import { watch } from 'vue'
import { isAnchoredOverlayOpen } from '../anchored-overlays.ts'
import { getLogger } from '../logger.ts'
import { hasSequencePrefix, type KeyBinding, lookup, lookupSequence } from './bindings.ts'
import { MODIFIER_KEYS, type ParsedCombo, parseEvent } from './combo.ts'
import { getCommand, type ShortcutCommand } from './commands.ts'
import { snapshotContext } from './contexts.ts'
import { belongsToInputMethod } from './input-method.ts'
import { areShortcutsSuspended, hasFieldJustGone } from './suspension.ts'

const SEQUENCE_WINDOW_MS = 1000

/** Keys to which a focused control reacts itself. */
const CONTROL_KEYS = ['enter', 'space', 'arrowup', 'arrowdown', 'arrowleft', 'arrowright']

const MODAL = '[aria-modal="true"], [data-keyboard-shortcut-scope="modal"]'
const CONTROL = [
  'button, a[href], [data-keyboard-shortcut-scope="local"]',
  ':is([role="button"], [role="checkbox"], [role="switch"], [role="slider"])',
].join()

const log = getLogger('KeymapDispatcher')

let isInstalled = false
/** The keys of a sequence that has begun. */
let pending: readonly ParsedCombo[] = []
/**
 * The key that has run a `once` command and may still be held. The next message that opens can be a draft, and the held
 * key would write into it or delete from it.
 */
let heldKey = ''
const sequenceTimer = useTimeoutFn(() => dropSequence(), SEQUENCE_WINDOW_MS, { immediate: false })

/** Installs the listener, once at most. Returns how to remove it. */
export const installShortcutDispatcher = (): (() => void) => {
  if (isInstalled) return () => {}
  isInstalled = true
  const stopListening = useEventListener('keydown', dispatch, { capture: true })
  const stopNoting = useEventListener('pointerdown', trustKeys, { capture: true, passive: true })
  const stopWatching = watch(areShortcutsSuspended, dropSequence, { flush: 'sync' })
  return () => {
    isInstalled = false
    stopListening()
    stopNoting()
    stopWatching()
    dropSequence()
  }
}

/** Lets keys run shortcuts again after a field has gone: a user who clicks has noticed it. */
const trustKeys = (): void => {
  hasFieldJustGone.value = false
}

const dispatch = (event: KeyboardEvent): void => {
  if (event.repeat && event.key === heldKey) {
    event.preventDefault()
    event.stopPropagation()
    return
  }
  heldKey = ''
  if (areShortcutsSuspended.value || belongsToInputMethod(event)) return
  const press = parseEvent(event)
  if (!press.key || MODIFIER_KEYS.includes(press.key)) return

  const target = event.target instanceof Element ? event.target : null
  const isEscape = press.key === 'escape'
  // The menu that is open closes itself, and nothing below it.
  if (isEscape && isAnchoredOverlayOpen()) return
  if (press.bare && !isEscape && target?.closest(MODAL)) {
    dropSequence()
    return
  }
  if (press.bare && CONTROL_KEYS.includes(press.key) && target?.closest(CONTROL)) return

  const isTyped = press.bare && !isEscape && (isTextEntry(target) || hasFieldJustGone.value)
  const { command, begun } = findReaction(press, isTyped)
  waitForNextKey(begun)
  if (!command && begun.length === 0) return
  event.preventDefault()
  event.stopPropagation()
  if (!command || (command.once && event.repeat)) return
  if (command.once) heldKey = event.key
  run(command)
}

/** The command to run, else the sequence that the press begins or continues. */
const findReaction = (
  press: ParsedCombo,
  isTyped: boolean,
): Readonly<{ command?: ShortcutCommand | undefined; begun: readonly ParsedCombo[] }> => {
  const findAvailable = createCommandSearch()
  if (pending.length > 0) {
    const keys = [...pending, press]
    const command = findAvailable(lookupSequence(keys))
    if (command) return { command, begun: [] }
    if (hasSequencePrefix(keys)) return { begun: keys }
  }
  if (isTyped) return { begun: [] }
  const command = findAvailable(lookup(press))
  return { command, begun: !command && hasSequencePrefix([press]) ? [press] : [] }
}

/**
 * Creates a search for the first available command. All commands of one press are judged by the same state of the
 * window.
 */
const createCommandSearch = () => {
  const contexts = snapshotContext()
  return (candidates: readonly Readonly<{ binding: KeyBinding }>[]): ShortcutCommand | undefined => {
    for (const { binding } of candidates) {
      const command = getCommand(binding.commandId)
      if (command && (command.when?.(contexts) ?? true)) return command
    }
    return undefined
  }
}

const waitForNextKey = (keys: readonly ParsedCombo[]): void => {
  sequenceTimer.stop()
  pending = keys
  if (keys.length > 0) sequenceTimer.start()
}

const dropSequence = (): void => waitForNextKey([])

const isTextEntry = (target: Element | null): boolean =>
  target instanceof HTMLElement && (target.matches('input, textarea, select') || target.isContentEditable)

const run = ({ id, run: act }: ShortcutCommand): void => {
  try {
    act()
  } catch (error) {
    log.error(`[KeymapDispatcher] command threw command_id:${id}`, error)
  }
}
