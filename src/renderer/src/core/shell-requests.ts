// Any screen can ask the signed-in frame for a page of the settings or for another workspace. The frame watches these.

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

/** The mailbox that the user probably has at a provider which is reached over IMAP. */
export type ImapAwarenessTarget = Readonly<{ profile: ImapProfile; displayName: string; email: string }>

/** The agent has asked for a mailbox, in this call of a tool. */
export type ImapAgentCardTarget = Readonly<{
  callId: string
  prefill: Readonly<{ profile?: ImapProfile; email?: string }>
}>

type SettingsOptions = Readonly<{
  /** The setting that gets the focus. */
  focus?: 'aiWriteOpen'
  /** Starts adding a mailbox, at this provider where one is known. */
  addMailbox?: Readonly<{ mailProvider: string | undefined }>
  /** Asks for the password of this IMAP mailbox again. */
  reconnectAccount?: Account
  /** Starts connecting exactly this one. */
  imapTarget?: ImapAwarenessTarget
  imapAgentCard?: ImapAgentCardTarget
}>
export type SettingsRequest = SettingsOptions & Readonly<{ tab: SettingsTab }>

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

type Navigation<Request> = Readonly<{ request: Readonly<Ref<Request | undefined>> }>

export const useSettingsNavigation = (): Navigation<SettingsRequest> => ({
  request: shallowReadonly(settingsRequest),
})
export const useWorkspaceNavigation = (): Navigation<WorkspaceRequest> => ({
  request: shallowReadonly(workspaceRequest),
})

/** Screens that know nothing of the frame ask for the list of mailboxes with this event of the window. */
export const OPEN_ACCOUNT_SETTINGS = 'vedovud:openAccountSettings'
