// Any screen can ask the signed-in frame for a page of the settings or for another workspace. The frame watches these.

import { type DeepReadonly, type Ref, readonly, shallowRef } from 'vue'
import type { ShellMode } from './shell-host.ts'

export type SettingsTab =
  | 'accounts'
  | 'general'
  | 'notifications'
  | 'signatures'
  | 'templates'
  | 'ai'
  | 'calendar'
  | 'shortcuts'
  | 'internal'

type SettingsOptions = Readonly<{
  /** The setting that gets the focus. */
  focus?: 'aiWriteOpen'
  /** Starts adding a mailbox, at this provider where one is known. */
  addMailbox?: Readonly<{ mailProvider: string | undefined }>
}>
type SettingsRequest = SettingsOptions & Readonly<{ tab: SettingsTab }>

type WorkspaceRequest = Readonly<{ workspace: ShellMode }>

// Always a new object: whoever asks twice for the same gets it twice.
const settingsRequest = shallowRef<SettingsRequest>()
const workspaceRequest = shallowRef<WorkspaceRequest>()

export const requestSettings = (tab: SettingsTab, options: SettingsOptions = {}): void => {
  settingsRequest.value = { tab, ...options }
}
export const requestWorkspace = (workspace: ShellMode): void => {
  workspaceRequest.value = { workspace }
}

type Navigation<Request> = Readonly<{ request: DeepReadonly<Ref<Request | undefined>> }>

export const useSettingsNavigation = (): Navigation<SettingsRequest> => ({
  request: readonly(settingsRequest),
})
export const useWorkspaceNavigation = (): Navigation<WorkspaceRequest> => ({
  request: readonly(workspaceRequest),
})

/** Screens that know nothing of the frame ask for the list of mailboxes with this event of the window. */
export const OPEN_ACCOUNT_SETTINGS = 'vedovud:openAccountSettings'
