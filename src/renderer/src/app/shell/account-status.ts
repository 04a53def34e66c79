import { type InjectionKey, inject, provide } from 'vue'
import type { IconName } from '#renderer/core/icons.ts'

/** The content of the banner about broken accounts. Reactive. */
export type AccountStatus = Readonly<{
  visible: boolean
  title: string
  message: string
  primaryLabel: string
  primaryIcon: IconName
  primaryBusy: boolean
  showSettingsAction: boolean
  onPrimary: () => void
  onSettings: () => void
}>

const ACCOUNT_STATUS: InjectionKey<AccountStatus> = Symbol('accountStatus')

/** Provides one status for the whole window, whatever screens show it. */
export const provideAccountStatus = (status: AccountStatus): void => provide(ACCOUNT_STATUS, status)

export const useAccountStatusBanner = (): AccountStatus | undefined => inject(ACCOUNT_STATUS, undefined)
