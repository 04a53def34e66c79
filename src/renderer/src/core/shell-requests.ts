// Requests of any screen to the signed-in window: for a page of the settings, or for another workspace. The window
// watches them.

import { type Ref, shallowReadonly, shallowRef } from 'vue'
import type { ImapProfile } from '#shared/mail/imap-profiles.ts'
import type { Account } from '#shared/types/account.ts'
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

/** An account that the user probably has at a provider that is reached over IMAP. */
export type ImapAwarenessTarget = Readonly<{ profile: ImapProfile; displayName: string; email: string }>

/** The assistant has asked for an account, in this call of a tool. */
export type ImapAgentCardTarget = Readonly<{
  callId: string
  prefill: Readonly<{ profile?: ImapProfile; email?: string }>
}>

type SettingsOptions = Readonly<{
  /** The setting that gets the focus. */
  focus?: 'aiWriteOpen'
  /** Starts adding an account, at this provider if one is known. */
  addMailbox?: Readonly<{ mailProvider: string | undefined }>
  /** Asks for the password of this IMAP account again. */
  reconnectAccount?: Account
  /** Starts connecting exactly this account. */
  imapTarget?: ImapAwarenessTarget
  imapAgentCard?: ImapAgentCardTarget
}>
export type SettingsRequest = SettingsOptions & Readonly<{ tab: SettingsTab }>

type WorkspaceRequest = Readonly<{ workspace: ShellMode }>

// Always a new object, so that a second request for the same place counts too.
const settingsRequest = shallowRef<SettingsRequest>()
const workspaceRequest = shallowRef<WorkspaceRequest>()

export const requestSettings = (tab: SettingsTab, options: SettingsOptions = {}): void => {
  settingsRequest.value = { tab, ...options }
}
export const requestWorkspace = (workspace: ShellMode): void => {
  workspaceRequest.value = { workspace }
}

type Navigation<Request> = Readonly<{ request: Readonly<Ref<Request | undefined>> }>

export const useSettingsNavigation = (): Navigation<SettingsRequest> => ({
  request: shallowReadonly(settingsRequest),
})
export const useWorkspaceNavigation = (): Navigation<WorkspaceRequest> => ({
  request: shallowReadonly(workspaceRequest),
})

/** The window event with which screens that know nothing of the signed-in window ask for the list of accounts. */
export const OPEN_ACCOUNT_SETTINGS = 'vedovud:openAccountSettings'
