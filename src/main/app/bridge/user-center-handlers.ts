/*
 * Answers what the user centre shows about the user and opens the account pages in the browser,
 * under the domain of the current environment.
 */
import type { EnvProvider } from '#main/foundation/env-provider.ts'
import type { UserInfoService } from '#main/session/user-profile.ts'
import type { Shell } from '#platform/shell.ts'
import { answer } from './envelope.ts'
import type { HandlersOf } from './registrar.ts'

export type UserCenterServices = Readonly<{
  userInfo: Pick<UserInfoService, 'getUserCenterInfo' | 'getCreditSummary'>
  environment: Pick<EnvProvider, 'httpDomain'>
  shell: Pick<Shell, 'openAddress'>
}>

export const userCenterHandlers = ({ userInfo, environment, shell }: UserCenterServices) => {
  // Joins the two as plain text, so `path` has to begin with a slash.
  const openPage = (path: string) => shell.openAddress(environment.httpDomain + path)
  return {
    getInfo: () => userInfo.getUserCenterInfo(),
    getCredits: () => userInfo.getCreditSummary(),
    openAccountHub: () => answer(() => openPage('/account')),
    openAccountSettings: () => openPage('/account'),
    // The campaign is encoded: 'a b&c' becomes `?campaign=a+b%26c`. A failed opening resolves to
    // false instead of rejecting.
    openMembership: (_window, campaign) =>
      openPage(`/account/upgrade?${new URLSearchParams({ campaign })}`).then(
        () => true,
        () => false,
      ),
  } satisfies HandlersOf<'userCenter'>
}
