// Who may see the calendar of an account. The store holds the list of one account, the last one loaded.

import { callMain, type MainCall } from '#renderer/core/bridge.ts'
import { foldAddress, sameEmail } from '#shared/mail/addresses.ts'
import type {
  SharingAccount,
  SharingMutationResult,
  SharingPermission,
  SharingPlatform,
  SharingRole,
} from '#shared/types/calendar-accounts.ts'
import type { IpcResult } from '#shared/types/ipc-result.ts'
import { isOutlookOrgDefault, sharingPlatformFor } from '../sharing-roles.ts'
import type { CalendarContext } from './context.ts'
import { failureCodeOf } from './failure-code.ts'

type Permissions = readonly SharingPermission[]

/**
 * Each change goes through `changeList`, which works on the account that `loadSharingPermissions`
 * opened last. Failures of a load go into `sharingError`, those of a change are returned to the
 * caller.
 */
export const sharing = ({ user, accounts, state }: CalendarContext) => {
  // Looks among the mail accounts first, then among the calendar accounts. For an address in
  // neither, `sharingPlatformFor` decides without a platform.
  const inferSharingPlatform = (address: string | null): SharingPlatform => {
    const isMatch = ({ email }: Readonly<{ email: string }>) => sameEmail(email, address)
    const account = accounts.accounts.find(isMatch) ?? state.calendarAccounts.find(isMatch)
    return sharingPlatformFor(account?.platform)
  }

  // The strict comparison also covers two nulls: no account was open when the change went out, and
  // none is open now.
  const isOpen = (accountEmail: string | null): boolean =>
    state.sharingAccountEmail === accountEmail || sameEmail(state.sharingAccountEmail, accountEmail)

  /**
   * Sends a change and applies it to the list. Returns null, or the code of the failure. Meanwhile the user may have
   * opened another account, whose list must stay as it is.
   */
  const changeList = async <Data>(
    request: (account: SharingAccount) => MainCall<IpcResult<Data>>,
    apply: (permissions: Permissions, answer: Data) => Permissions,
  ): Promise<string | null> => {
    // The fence and the address must be taken before the request, since both the user and the open
    // account can change while it runs.
    const isSameUser = user.fence()
    const { sharingAccountEmail: accountEmail } = state
    const answer = await callMain(request(accountEmail ? { accountEmail } : {}))
    if (!answer.success) return failureCodeOf(answer.error, 'sharing_update_failed')
    // The list is read only now, after the answer, so that two changes under way at once do not
    // undo each other.
    if (isSameUser() && isOpen(accountEmail))
      state.sharingPermissions = apply(state.sharingPermissions, answer.data)
    return null
  }

  return {
    inferSharingPlatform,

    /** Loads who may see an account's calendar. Without an address, the server chooses the account. */
    async loadSharingPermissions(accountEmail?: string): Promise<void> {
      // Of several loads that overlap, only the last one started may write its answer.
      const isNewest = user.fenceLatest('sharing')
      state.sharingLoading = true
      state.sharingError = null
      // A first guess, for the time until the answer names the platform.
      state.sharingPlatform = inferSharingPlatform(accountEmail ?? state.sharingAccountEmail)
      // From here on, a change still under way for another account no longer touches the list. The
      // address stays even if the load fails.
      if (accountEmail) state.sharingAccountEmail = accountEmail
      const answer = await callMain(main =>
        accountEmail
          ? main.calendar?.listSharingPermissions({ accountEmail })
          : main.calendar?.listSharingPermissions(),
      )
      // This comes before `sharingLoading` is cleared: an overtaken load would otherwise end the
      // loading state of the newer one.
      if (!isNewest()) return
      state.sharingLoading = false
      if (!answer.success) {
        // The previous list stays in place beside the error.
        state.sharingError = failureCodeOf(answer.error, 'sharing_fetch_failed')
        return
      }
      const { data } = answer
      // Must be settled before the next line, which needs the platform to find the organisation's
      // entry.
      state.sharingPlatform = data.platform ?? inferSharingPlatform(data.accountEmail)
      state.sharingPermissions = applySharingPermissions(data.permissions, state.sharingPlatform)
      state.sharingAccountEmail = data.accountEmail
      state.sharingEditable = data.editable
    },

    async shareCalendarWith(address: string, role: SharingRole): Promise<string | null> {
      const email = foldAddress(address)
      if (!email.includes('@')) return 'invalid_email'
      return changeList(
        account => main => main.calendar?.shareCalendar({ email, role, ...account }),
        (permissions, { permission }) => {
          // Someone already listed keeps their place and gets the new entry: sharing with the
          // second of three people again replaces index 1 and leaves three.
          const known = permissions.findIndex(({ email: listed }) => sameEmail(listed, permission.email))
          return known < 0 ? [...permissions, permission] : permissions.with(known, permission)
        },
      )
    },

    // The entry from the answer replaces the old one as a whole, so its id may differ from
    // `permissionId`.
    updateSharingRole: (permissionId: string, role: SharingRole): Promise<string | null> =>
      changeList<SharingMutationResult>(
        account => main => main.calendar?.updateSharingPermission({ permissionId, role, ...account }),
        (permissions, { permission }) =>
          permissions.map(entry => (entry.id === permissionId ? permission : entry)),
      ),

    revokeSharing: (permissionId: string): Promise<string | null> =>
      changeList(
        account => main => main.calendar?.revokeSharingPermission({ permissionId, ...account }),
        permissions => permissions.filter(({ id }) => id !== permissionId),
      ),
  }
}

/** Puts the entry for the whole organisation first. */
const applySharingPermissions = (permissions: Permissions, platform: SharingPlatform): Permissions => {
  const isEverybody = ({ isOrgDefault }: SharingPermission) => isOutlookOrgDefault(platform, isOrgDefault)
  // Both filters keep the order within their group: A, everybody, B becomes everybody, A, B. If no
  // entry is for the organisation, the order does not change.
  return [...permissions.filter(isEverybody), ...permissions.filter(entry => !isEverybody(entry))]
}
