/*
 * Tests the bridge from the page's side: a call goes through a memory host to the registered
 * handlers, and events come back the same way. Sign-in and settings run on their own services,
 * with small fakes around them. openWorld builds all this anew for each test. The pages of one
 * world share its services and its list of windows, so what one page changes can be heard in
 * another. Arrays such as `opened` and `pageStats` record what reached the fakes, and tests
 * compare them at the end.
 */
import { rmSync, writeFileSync } from 'node:fs'
import { expect, test } from 'vitest'
import { createPageApi } from '#bridge/page-api.ts'
import type { DezarudService } from '#main/agent/workspace/dezarud-service.ts'
import { envProvider } from '#main/foundation/env-provider.ts'
import type { FlushResult } from '#main/foundation/quit-draft-flush.ts'
import { getMainLocale } from '#main/foundation/translations.ts'
import { createUserConfigStore } from '#main/foundation/user-config/store.ts'
import type { PlatformWindow } from '#platform/window-types.ts'
import type { PagePerformanceStats } from '#shared/types/page-performance.ts'
import type { UserCenterInfo } from '#shared/types/session.ts'
import { followPage, openAuthWorld } from '#tests/support/auth-world.ts'
import { createMemoryHost } from '#tests/support/memory-host.ts'
import { temporaryFolder } from '#tests/support/temporary-folder.ts'
import { waitFor } from '#tests/support/wait-for.ts'
import { pushAuthEvents } from './account/auth-events.ts'
import type { CampaignServices } from './account/campaign-handlers.ts'
import type { ConnectorServices } from './agent/connector-handlers.ts'
import type { AgentConversationServices } from './agent/conversation-handlers.ts'
import type { NativeAgentServices } from './agent/native-agent-handlers.ts'
import type { CardHomeServices } from './ai/card-home-handlers.ts'
import type { AiDraftWriteServices } from './ai/draft-write-handlers.ts'
import type { SendCheckServices } from './ai/send-check-handlers.ts'
import type { AiShortcutServices } from './ai/shortcut-handlers.ts'
import type { VoiceServices } from './ai/voice-handlers.ts'
import type { PersonaServices } from './brain/persona-handlers.ts'
import type { CalendarServices } from './calendar/calendar-handlers.ts'
import type { MeetingNoteServices } from './calendar/meeting-note-handlers.ts'
import type { PlaceServices } from './calendar/place-handlers.ts'
import type { SourceServices } from './calendar/source-handlers.ts'
import type { UpdateServices } from './desktop/update-handlers.ts'
import type { FeedbackServices } from './diagnostics/feedback-handlers.ts'
import type { TidyServices } from './mail/changes/tidy-handlers.ts'
import type { BadgeServices } from './mail/lists/badge-handlers.ts'
import type { SemanticSearchServices } from './mail/lists/semantic-search-handlers.ts'
import type { AttachmentServices } from './mail/reading/attachment-handlers.ts'
import type { PrintServices } from './mail/reading/print-handlers.ts'
import type { TranslationServices } from './mail/reading/translation-handlers.ts'
import type { SideWindowServices } from './mail/reading/window-handlers.ts'
import type { CloudFileServices } from './mail/sending/cloud-file-handlers.ts'
import { readReadyValues } from './ready-values.ts'
import { registerIpcHandlers } from './register-handlers.ts'

/** Opens the services behind the bridge, and as many pages as the test needs. */
const openWorld = async ({ isMac = false, hasMeetingProgram = true } = {}) => {
  const { auth, pages } = (await openAuthWorld()).start()
  const folder = temporaryFolder()
  // The store works on a folder on disk, which lets a test make saving fail by damaging that
  // folder.
  const config = createUserConfigStore(() => folder)
  // The services and pushAuthEvents reach this array through a function, so a page that opens
  // later gets the next event too.
  const windows: PlatformWindow[] = []
  // Stays pending until the test calls finishRestore. In between, a test can ask for things that
  // depend on the restored session.
  const restored = Promise.withResolvers<void>()
  const user = { isDogfood: true } as UserCenterInfo
  const opened: string[] = []
  const pageStats: PagePerformanceStats[] = []
  /** Whether somebody was signed in each time that held mail was sent. */
  const sentWhile: boolean[] = []
  const { loginEndpoint, loginEndpointId, httpDomain, deepLinkScheme } = envProvider
  const getURL = (path: string) => envProvider.getURL(path)
  const backend = { loginEndpoint, loginEndpointId, httpDomain, getURL }
  const environment = { ...backend, deepLinkScheme, isMac, isWindows: false, userDataPath: folder } as const
  const services = {
    auth,
    config,
    environment,
    windows: () => windows,
    sessionRestored: () => restored.promise,
    getStrovaneUrl: async () => '',
    appWindows: {
      showMessageBox: async () => ({ button: 0, checked: false }),
      flushDrafts: async () => ({ loss: null }) as FlushResult,
    },
    userInfo: {
      getUserCenterInfo: async () => user,
      refresh: async () => user,
      getCreditSummary: async () => null,
      getSendCheckGate: () => 'enabled' as const,
      isCalendarForwardInPlaceEnabled: () => false,
      getAgentLanguage: async () => ({ agentLanguage: 'en-US' }),
      setAgentLanguage: async (agentLanguage: string) => ({ agentLanguage }),
    },
    tracking: { track: () => {}, markAppActive: () => {} },
    shell: {
      // Throws before the address is recorded, so `opened` lists just those that did open.
      openAddress: async (address: string) => {
        if (address.startsWith('msteams:') && !hasMeetingProgram) throw new Error('no such program')
        opened.push(address)
      },
      showInFolder: async () => {},
    },
    syncWindowBackground: async () => {},
    onInboxReady: () => {},
    openApplicationMenu: () => {},
    repeatLatestEvent: () => {},
    sendToAllWindows: () => {},
    perfWatch: {
      onRendererStats: (stats: PagePerformanceStats) => void pageStats.push(stats),
      isScreenLocked: () => false,
    },
    handleRendererLongFrame: async () => {},
    handlePong: () => {},
    // No test here uses mail or its files.
    ...({
      mailService: { finishForSignOut: async () => sentWhile.push(auth.isLoggedIn()) > 0 },
    } as unknown as AttachmentServices &
      BadgeServices &
      PrintServices &
      Omit<SemanticSearchServices, 'auth'> &
      Pick<SendCheckServices, 'sendCheck'> &
      SideWindowServices &
      TidyServices &
      TranslationServices &
      MeetingNoteServices &
      PlaceServices &
      SourceServices &
      Pick<CalendarServices, 'calendarApi' | 'calendarConnection' | 'calendarService'> &
      Pick<NativeAgentServices, 'nativeAgentService'> &
      Pick<AgentConversationServices, 'nativeAgentHomeService'> &
      Omit<CampaignServices, 'auth'> &
      CardHomeServices &
      Pick<CloudFileServices, 'cloudFiles'> &
      Pick<ConnectorServices, 'nativeAgentConnectorsService'> &
      Readonly<{ dezarudService: DezarudService }> &
      PersonaServices &
      AiShortcutServices &
      Pick<FeedbackServices, 'submitFeedback'> &
      Pick<AiDraftWriteServices, 'aiDraftWrite'> &
      Pick<UpdateServices, 'updateService'> &
      VoiceServices),
  }
  // One handler serves all pages of this world. The pages differ by the window that each passes
  // along with its calls.
  const calls = registerIpcHandlers(services)
  pushAuthEvents({ auth, environment: envProvider, windows: () => windows })

  const openPage = () => {
    // The host and its window need each other: calls pass the window, and the window pushes
    // through the host. `window` is declared further down, which works because the callback runs
    // only once a page makes a call. A call during createMemoryHost would throw a ReferenceError.
    const { host, push } = createMemoryHost(async (channel, args) => calls.call(window, channel, args), {
      readyValues: readReadyValues(services),
    })
    // Has `push` and nothing else. A handler that reads another member, such as `id`, gets
    // undefined here.
    const window = { push } as Partial<PlatformWindow> as PlatformWindow
    // From here on the page gets events. A page that is not in this list could still make calls,
    // but would hear nothing.
    windows.push(window)
    return createPageApi(host)
  }
  const signIn = async (page: ReturnType<typeof openPage>) => {
    // Kept as a promise, not awaited, because the login needs the browser's part below to finish.
    const result = page.auth.login({ provider: 'google' })
    // Takes the first page that the browser opened, so this suits one sign-in in each world.
    await auth.handleCallback(await followPage(await waitFor('the browser to open', () => pages[0])))
    return result
  }
  return { folder, opened, pageStats, sentWhile, finishRestore: restored.resolve, openPage, signIn }
}

test("a sign-in and its end reach every window, and the session's id reaches none", async () => {
  const { openPage, finishRestore, signIn, sentWhile } = await openWorld()
  const [first, second] = [openPage(), openPage()]
  const heard: unknown[] = []
  // Both listeners write to one array, so the order of the two events is tested as well.
  second.auth.onLoginStatus(({ key }) => heard.push(key))
  second.auth.onLoggedOut(({ reason }) => heard.push(reason))

  // Asked before the sign-in and before the restore has ended. The answer still has the user who
  // signs in meanwhile.
  const early = first.auth.getSession()
  expect(await signIn(first)).toEqual({ success: true })
  finishRestore()
  const session = await early
  expect(session).toMatchObject({ email: 'mara.ellison@mailmoor.example' })
  expect(session).not.toHaveProperty('sessionId')

  expect(await first.auth.setLoginEndpoint('enterprise')).toEqual({
    success: false,
    error: 'already_logged_in',
  })
  expect(await first.auth.logout()).toEqual({ success: true, data: true })
  // One entry that is true: held mail was sent once, and before the session ended. Sending it
  // after the sign-out would record false.
  expect(sentWhile).toEqual([true])
  // Asks through the page that did not sign out itself.
  expect(await second.auth.getSession()).toBeNull()
  // Compares the last two entries, so any status reported before the success does not matter.
  expect(heard.slice(-2)).toEqual(['__LOGIN_SUCCESS__', 'user_initiated'])
})

test('a choice of language, keys or colours reaches each open page, and the next one starts with it', async () => {
  const { folder, openPage } = await openWorld()
  const [first, second] = [openPage(), openPage()]
  const heard: unknown[] = []
  // Records the keys of the event together with what getAll returns at that moment. Equal values
  // prove that the page's own copy is already new when the listener runs.
  second.keymap.onChanged(keys => heard.push([keys, second.keymap.getAll()]))
  expect([first.locale.get(), first.keymap.getAll()]).toEqual(['en-US', {}])

  // The page that makes the choice does not hear of it: this text would show up in the comparisons
  // below.
  first.locale.onChosen(() => heard.push('its own choice'))
  const endLocales = second.locale.onChosen(locale => heard.push(locale))
  expect(await first.config.setLocale('de-DE')).toBe(true)
  // `splice(0)` also empties the array, so the next comparison starts from nothing.
  expect(heard.splice(0)).toEqual(['de-DE'])
  endLocales()
  expect(await first.keymap.setOne('mail.archive', ['g', 'e'])).toBe(true)
  const keys = { 'mail.archive': ['g', 'e'] }
  expect(heard).toEqual([[keys, keys]])
  // The third page opens only now, after both changes. It has heard no event, so its values come
  // from readReadyValues.
  for (const page of [first, second, openPage()])
    expect([page.locale.get(), page.keymap.getAll()]).toEqual(['de-DE', keys])
  expect(getMainLocale()).toBe('de-DE')
  second.config.onColorsChanged(({ theme }) => heard.push(theme))
  expect(await first.config.setTheme('dark')).toBe(true)
  expect(heard.pop()).toBe('dark')

  // A file now lies where the folder was, so the store can no longer save anything in it.
  rmSync(folder, { recursive: true })
  writeFileSync(folder, 'a file in place of the folder')
  expect(await first.keymap.resetAll()).toBe(false)
  expect(await first.config.setLocale('fr-FR')).toBe(false)
  // One entry is left: the change of keys. `dark` made it two and `pop` took it away again, so a
  // failed reset that still sent its event would give two.
  expect([second.locale.get(), second.keymap.getAll(), heard.length]).toEqual(['de-DE', keys, 1])
  expect(getMainLocale()).toBe('de-DE')
})

test('a restricted feature needs the setting and an internal user, and an early question waits for the session', async () => {
  const { openPage, finishRestore, signIn } = await openWorld()
  const page = openPage()
  const { config } = page
  // Asked while nobody is signed in and the restore is pending. An answer given at once could not
  // know the user, yet the result below is true.
  const early = config.getCalendarDezarudGroupChatEffective()
  await signIn(page)
  finishRestore()
  expect(await early).toBe(true)
  // The user stays signed in, so the setting alone turns the answer to false.
  await config.setCalendarDezarudGroupChatEnabled(false)
  expect(await config.getCalendarDezarudGroupChatEffective()).toBe(false)
  // Turned on again before the sign-out, so the last false can come only from the missing user.
  await config.setCalendarDezarudGroupChatEnabled(true)
  await page.auth.logout()
  expect(await config.getCalendarDezarudGroupChatEffective()).toBe(false)
})

test("the backend's pages open in the browser, and meetings in their own program if there is one", async () => {
  const { opened, openPage } = await openWorld()
  const { userCenter } = openPage()
  expect(await userCenter.openMembership('invitee')).toBe(true)
  await userCenter.openAccountSettings()
  const account = `${envProvider.httpDomain}/account`
  // The argument of openMembership ends up in the query: `invitee` gives
  // `/upgrade?campaign=invitee`. The account settings open the bare account page.
  expect(opened).toEqual([`${account}/upgrade?campaign=invitee`, account])

  const meeting = 'https://teams.microsoft.com/l/meetup-join/19%3ameeting/0?context=x'
  // On a Mac, the scheme and host give way to `msteams:`, while path and query stay as they are.
  // If that fails to open, the web address opens instead. Other systems get the web address
  // directly.
  for (const [system, address] of [
    [{ isMac: true }, 'msteams:/l/meetup-join/19%3ameeting/0?context=x'],
    [{ isMac: true, hasMeetingProgram: false }, meeting],
    [{ isMac: false }, meeting],
  ] as const) {
    const world = await openWorld(system)
    const { shell } = world.openPage()
    await shell.openExternal(meeting)
    // A page may not ask for the `msteams:` scheme itself. The call fails, and `opened` still has
    // the one address from before.
    expect(await shell.openExternal('msteams:/l/call/0/0?users=a')).toMatchObject({ success: false })
    expect(world.opened).toEqual([address])
  }
})

test('the figures of a page are used only if all of them are valid', async () => {
  const { openPage, pageStats } = await openWorld()
  const { perf } = openPage()
  const frames = { longFrames: 3, longFrameTotalMs: 400, longFrameMaxMs: 250 }
  // The -1 is on purpose: this figure may be negative and the set still counts as valid.
  const stats = { ...frames, heapUsedMb: 90, listRows: 50, threadCacheEntries: -1 }
  await perf.reportStats(stats)
  // Three figures are missing here, so the whole set is dropped, including the three that are
  // fine.
  await perf.reportStats(frames as PagePerformanceStats)
  expect(pageStats).toEqual([stats])
})
