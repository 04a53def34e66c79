/*
 * Answers a window's questions about the user's profile and credits, and opens the account, legal
 * and membership pages in the system's browser. The questions wait for the restored session, while
 * the pages open without that wait.
 */
import type { EnvProvider } from '#main/foundation/env-provider.ts'
import type { UserInfoService } from '#main/session/profile/user-profile.ts'
import type { Shell } from '#platform/system/shell.ts'
import { answer } from '../envelope.ts'
import type { HandlersOf } from '../registrar.ts'

export type UserCenterServices = Readonly<{
  userInfo: Pick<UserInfoService, 'getUserCenterInfo' | 'getCreditSummary'>
  environment: Pick<EnvProvider, 'httpDomain'>
  shell: Pick<Shell, 'openAddress'>
  /** Resolves when it is known whether anybody is signed in. */
  sessionRestored: () => Promise<void>
}>

export const userCenterHandlers = (services: UserCenterServices) => {
  const { userInfo, environment, shell, sessionRestored } = services
  // The path is appended as it is, so it has to begin with a slash.
  const openPage = (path: string) => shell.openAddress(environment.httpDomain + path)
  return {
    // A window can ask before the session is restored, and the service would then be asked too
    // early.
    getInfo: () => sessionRestored().then(() => userInfo.getUserCenterInfo()),
    getCredits: () => sessionRestored().then(() => userInfo.getCreditSummary()),
    openAccountHub: () => answer(() => openPage('/account')),
    // This opens the same page as the method above, but returns the plain promise without an
    // envelope.
    openAccountSettings: () => openPage('/account'),
    // Every value except "terms" leads to the privacy page.
    openLegalPage: (_window, page) => answer(() => openPage(page === 'terms' ? '/terms' : '/privacy')),
    // The campaign is encoded, so "a&b" becomes "campaign=a%26b" and cannot add a parameter. A
    // failure to open the page resolves to false.
    openMembership: (_window, campaign) =>
      openPage(`/account/upgrade?${new URLSearchParams({ campaign })}`).then(
        () => true,
        () => false,
      ),
  } satisfies HandlersOf<'userCenter'>
}
