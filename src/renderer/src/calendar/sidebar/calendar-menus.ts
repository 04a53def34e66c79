// The menus of accounts and calendars in the sidebar: change a colour, share a calendar, and ask the provider for the
// permissions that these need.

import { computed, reactive, ref, shallowRef } from 'vue'
import { useTracking } from '#renderer/core/telemetry/use-tracking.ts'
import {
  buildIncrementalOauthScopes,
  mailProviderForAccount,
  missingMailScopes,
} from '#renderer/mail/account-rules.ts'
import type { Account } from '#shared/types/account.ts'
import type { CalendarEntry, ColorWriteResult } from '#shared/types/calendar-accounts.ts'
import { useCalendarCollabFeature } from '../collaboration-gate.ts'
import { useConnectAccount } from '../connect-account.ts'
import { useEventNotices } from '../event/event-notices.ts'
import { useCalendar } from '../store/use-calendar.ts'

const target = 'calendar'

/**
 * The type leaves out the two statuses that applyColor handles itself, so a status newly added to
 * ColorWriteResult does not compile until it has a message here.
 */
const COLOR_FAILURES: Readonly<
  Record<Exclude<ColorWriteResult['status'], 'ok' | 'reconnect_required'>, string>
> = {
  forbidden: 'calendar.color.forbidden',
  not_found: 'calendar.color.notFound',
  not_supported: 'calendar.color.notSupported',
  error: 'calendar.color.updateFailed',
}

/**
 * One menu at most is open, named by the pair openMenuId and openMenuCalendarId, and the account
 * and the calendar behind it are derived from that pair. A chosen colour is either written at once
 * or leads to a question in reauthAccount, which the confirm and cancel handlers answer.
 */
export const useCalendarMenus = () => {
  const { track } = useTracking()
  const calendar = useCalendar()
  const notices = useEventNotices()
  const connectAccount = useConnectAccount()
  const { showCollabShare } = useCalendarCollabFeature()

  // Null when no menu is open.
  const openMenuId = ref<string | null>(null)
  /** Null when the menu belongs to the account itself. */
  const openMenuCalendarId = ref<string | null>(null)
  // Closing a menu leaves this as it is. The next opening replaces it.
  const menuAnchor = shallowRef<Element | null>(null)
  // Shared by the menus of all accounts, so a second change is dropped while one is running,
  // wherever it was chosen.
  const colorBusy = ref(false)
  /** The account for which the user is being asked for permission to change colours. */
  const reauthAccount = shallowRef<Account>()
  const calendarScopeReauthPlatform = computed(() => mailProviderForAccount(reauthAccount.value))

  // Looked up anew when the accounts change, so it becomes null if the account disappears while
  // its menu is open.
  const menuAccount = computed(() => calendar.knownAccounts.find(({ id }) => id === openMenuId.value) ?? null)
  const menuCalendar = computed((): CalendarEntry | undefined => {
    const [accountId, calendarId] = [openMenuId.value, openMenuCalendarId.value]
    if (accountId === null) return undefined
    return calendarId === null
      ? calendar.primaryCalendarEntryFor(accountId)
      : calendar.calendarEntryFor(accountId, calendarId)
  })

  const closeMenu = (): void => {
    openMenuId.value = null
    openMenuCalendarId.value = null
  }

  // Without a calendarId this asks about the account's own menu, not about those of its calendars.
  const isMenuOpen = (accountId: string, calendarId: string | null = null): boolean =>
    openMenuId.value === accountId && openMenuCalendarId.value === calendarId

  const toggleMenu = (accountId: string, event: Event, calendarId: string | null = null): void => {
    if (isMenuOpen(accountId, calendarId)) {
      closeMenu()
      return
    }
    // The browser sets currentTarget only while the event is being dispatched, so it has to be
    // read here and not after an await.
    menuAnchor.value = event.currentTarget instanceof Element ? event.currentTarget : null
    openMenuId.value = accountId
    openMenuCalendarId.value = calendarId
  }

  // Any capability other than these two counts as readonly.
  const colorMode = (accountId: string, calendarId?: string): 'writable' | 'reauth' | 'readonly' => {
    const capability = calendar.calendarColorCapability(accountId, calendarId)
    if (capability === 'ok') return 'writable'
    return capability === 'reconnect_required' ? 'reauth' : 'readonly'
  }

  /** Null where calendars cannot be shared. */
  const sharingOf = (account: Account): 'share' | 'reconnect' | null => {
    if (!showCollabShare.value || !mailProviderForAccount(account)) return null
    return missingMailScopes(account).includes('calendar') ? 'reconnect' : 'share'
  }

  const askToReconnect = (account: Account): void => {
    reauthAccount.value = account
  }

  // Without a chosen calendar, the colour goes to the account's primary one.
  const applyColor = async (account: Account, color: string, chosen?: CalendarEntry): Promise<void> => {
    const entry = chosen ?? calendar.primaryCalendarEntryFor(account.id)
    // No await stands between this check and setting colorBusy, so two quick clicks cannot both
    // get past it.
    if (!entry || colorBusy.value) return
    const { platform, isPrimary } = entry
    const isSameUser = notices.fence()
    // Remembered before the wait, since the user can open or close menus while the provider
    // answers.
    const openedFor = openMenuCalendarId.value
    colorBusy.value = true
    const tellFailure = notices.prepareFailure()
    track('calendar_color_update_started', { target, platform, is_primary: String(isPrimary) })
    const { status } = await calendar.setCalendarColor({ accountId: account.id, calendarId: entry.id, color })
    // Released before the check of the user, whose early return would otherwise leave every menu
    // busy.
    colorBusy.value = false
    if (!isSameUser()) return
    if (status === 'ok') {
      track('calendar_color_update_succeeded', { target, platform })
      // Meanwhile the menu of another calendar may have been opened.
      if (isMenuOpen(account.id, openedFor)) closeMenu()
      return
    }
    track('calendar_color_update_failed', { target, platform, reason: status })
    if (status === 'reconnect_required') {
      askToReconnect(account)
      return
    }
    // The fallback covers a status that the types do not know but that arrives at run time.
    tellFailure(COLOR_FAILURES[status] ?? COLOR_FAILURES.error)
  }

  return reactive({
    openMenuCalendarId,
    menuAccount,
    menuCalendar,
    menuAnchor,
    colorBusy,
    calendarScopeReauthPlatform,
    closeMenu,
    isMenuOpen,
    toggleMenu,
    colorMode,
    sharingOf,
    // The need to reconnect is reason enough for a menu, since the menu is where the user can
    // start it.
    hasAccountMenu: (account: Account): boolean =>
      sharingOf(account) !== null || colorMode(account.id) !== 'readonly',

    onMenuShareReauth(): void {
      // Read before closeMenu, which clears the id that menuAccount is derived from.
      const account = menuAccount.value
      closeMenu()
      if (!account) return
      const platform = mailProviderForAccount(account) ?? 'google'
      const missing = missingMailScopes(account)
      // If nothing is reported missing any more, the calendar permission is requested all the
      // same, so the list is never empty.
      const missingScopes = missing.length > 0 ? missing : (['calendar'] as const)
      const scopes = buildIncrementalOauthScopes(platform, missingScopes)
      track('calendar_share_reauth_prompted', { target, platform })
      void connectAccount(account.email, { platform, scopes, missingScopes })
    },

    onMenuApplyColor(color: string): void {
      const account = menuAccount.value
      if (!account) return
      const entry = menuCalendar.value
      // The calendar vanished while its menu was open. Without this check, applyColor would get no
      // entry and colour the account's primary calendar instead.
      if (openMenuCalendarId.value !== null && !entry) {
        closeMenu()
        return
      }
      const mode = colorMode(account.id, entry?.id)
      if (mode === 'reauth') askToReconnect(account)
      if (mode === 'writable') void applyColor(account, color, entry)
    },

    confirmCalendarScopeReauth(): void {
      // Both are read before the reset, because the platform is computed from reauthAccount.
      const [account, platform] = [reauthAccount.value, calendarScopeReauthPlatform.value]
      reauthAccount.value = undefined
      if (!account || !platform) return
      track('calendar_scope_reauth_confirmed', { surface: 'color', target, platform })
      void connectAccount(account.email, platform)
    },

    cancelCalendarScopeReauth(): void {
      const platform = calendarScopeReauthPlatform.value
      reauthAccount.value = undefined
      if (platform) track('calendar_scope_reauth_cancelled', { surface: 'color', target, platform })
    },
  })
}

export type CalendarMenus = ReturnType<typeof useCalendarMenus>
