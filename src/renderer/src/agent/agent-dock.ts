// The columns beside mail and calendar in which the user talks to the agent. Holds only their state: the code of a
// conversation loads when a column first opens.

import { type Component, computed, proxyRefs, shallowRef, watch } from 'vue'
import { AGENT_BOUNDS } from '#renderer/components/layout-sizes.ts'
import { readColumnWidth } from '#renderer/components/remembered-width.ts'
import { keepUnchanged } from '#renderer/core/keep-unchanged.ts'
import { getLogger } from '#renderer/core/logger.ts'
import type {
  AgentDock,
  AgentDockContext,
  AgentSeedRequest,
  DockWorkspace,
} from '#renderer/core/ports/agent-dock.ts'
import { track } from '#renderer/core/telemetry/use-tracking.ts'
import { messageOf } from '#shared/outside-values.ts'

const WIDTH_KEYS: Readonly<Record<DockWorkspace, string>> = {
  mail: 'vedovud.agentWidth.mail',
  calendar: 'vedovud.agentWidth.calendar',
}

const log = getLogger('AgentDock')

/** Belongs to the signed-in frame, and ends with it: the next user finds both columns closed and empty. */
export const createAgentDock = (panel: Component): AgentDock => {
  const slots = { mail: createSlot('mail', 'email_detail'), calendar: createSlot('calendar', null) }
  return {
    slots,
    panel,
    toggle(workspace) {
      const slot = slots[workspace]
      slot.open = !slot.open
      slot.isAboutToWrite = slot.open
      track('agent_dock_toggled', { workspace, open: slot.open })
    },
    seed(workspace, seed) {
      slots[workspace].seed = seed
      slots[workspace].seedNonce++
    },
    bindContext(workspace, getter) {
      slots[workspace].contextSource = getter
    },
    attach(workspace, context, source) {
      const slot = slots[workspace]
      slot.contextSource = () => context
      slot.resetNonce++
      slot.open = true
      slot.isAboutToWrite = true
      track('agent_dock_opened', { workspace, source })
    },
  }
}

const createSlot = (workspace: DockWorkspace, telemetrySource: string | null) => {
  const contextSource = shallowRef<() => AgentDockContext | null>(() => null)
  return proxyRefs({
    open: shallowRef(false),
    width: useStoredWidth(WIDTH_KEYS[workspace]),
    contextSource,
    // An unchanged message keeps its object. Otherwise what the user has removed from a prompt would come back with every new
    // copy of the open message.
    context: computed<AgentDockContext | null>(before => keepUnchanged(before, contextSource.value())),
    telemetrySource: shallowRef(telemetrySource),
    seed: shallowRef<AgentSeedRequest | null>(null),
    seedNonce: shallowRef(0),
    resetNonce: shallowRef(0),
    isAboutToWrite: shallowRef(false),
  })
}

const useStoredWidth = (storageKey: string) => {
  const width = shallowRef(readColumnWidth(storageKey, AGENT_BOUNDS))
  const store = (pixels: number): void => {
    try {
      localStorage.setItem(storageKey, String(pixels))
    } catch (error) {
      log.warn(`[AgentDock] width not stored reason:${messageOf(error)}`)
    }
  }
  watch(width, store, { flush: 'sync' })
  return width
}
