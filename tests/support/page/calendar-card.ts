// Shows the card for calendar actions, with a server that answers it.

import { type App, h, nextTick, ref } from 'vue'
import { createAgentDock } from '#renderer/agent/agent-dock.ts'
import { createQorcalAgentPort } from '#renderer/agent/calendar-port.ts'
import ActionCard from '#renderer/calendar/editor/action-card.vue'
import type { CardSuccess } from '#renderer/calendar/editor/confirm/confirm.ts'
import { calendarEventToQorcal } from '#renderer/calendar/editor/seeds.ts'
import { useCalendar } from '#renderer/calendar/store/use-calendar.ts'
import SignatureEditor from '#renderer/compose/signature-editor.vue'
import { AGENT_DOCK_KEY } from '#renderer/core/ports/agent-dock.ts'
import { QORCAL_AGENT_PORT_KEY } from '#renderer/core/ports/calendar-agent-port.ts'
import type { CalendarAttachPayload } from '#renderer/core/ports/calendar-attachment.ts'
import { DESCRIPTION_EDITOR_COMPONENT_KEY } from '#renderer/core/ports/provided-components.ts'
import { SHELL_INTENT_BUS_KEY, type ShellIntent } from '#renderer/core/ports/shell-intents.ts'
import type { QorcalAction } from '#shared/agent/calendar-action-file.ts'
import type { Account } from '#shared/types/account.ts'
import type { CalendarAccount } from '#shared/types/calendar-accounts.ts'
import type { QorcalConfirmPayload } from '#shared/types/calendar-confirm.ts'
import type { CalendarEvent, UpdateEventParams } from '#shared/types/calendar-event.ts'
import type { NetworkState } from '#shared/types/op-queue.ts'
import type { UserCenterInfo } from '#shared/types/session.ts'
import { exampleEvent } from '../example-event.ts'
import { openPageBridge } from './page-bridge.ts'
import { recordCalls } from './recorded-calls.ts'
import { showComponent } from './show-component.ts'

export const ZONE = 'Asia/Tokyo'
/**
 * Shares its id with `CALENDARS`, which ties the mail account to its calendars.
 */
export const ACCOUNT = {
  id: 'gmail-a',
  email: 'ada@example.com',
  displayEmail: null,
  name: 'Ada',
  platform: 'gmail',
  hasCalendarScope: true,
} as Account
export const CALENDARS = {
  id: 'gmail-a',
  platform: 'google',
  eventColorCapability: { status: 'ok' },
  outOfOffice: 'full',
  calendars: [],
} as unknown as CalendarAccount

type CardProps = InstanceType<typeof ActionCard>['$props']

/** Opens the card. Its reads are answered when `background` resolves, its saves at once. */
export const openCard = async (
  props: CardProps,
  {
    background = Promise.resolve(),
    accounts = [ACCOUNT],
    isOut = false,
    failedReads = 0,
    ...detail
  }: Partial<CalendarEvent> & {
    background?: Promise<void>
    accounts?: readonly Account[]
    isOut?: boolean
    failedReads?: number
  } = {},
) => {
  // The handlers below read this object at the time of a request, so a test can change a field
  // while the card is open and the next request follows it.
  const server = {
    isOut,
    /** The number of requests for the event that fail before one succeeds. */
    failedReads,
    refusal: '',
    /** The event's current etag, if somebody has changed it. Saving another version is refused. */
    newestEtag: '',
    /** Saves are answered after this promise. */
    whileConfirming: Promise.resolve(),
    confirmed: [] as QorcalConfirmPayload[],
    updates: [] as UpdateEventParams[],
    /** Maps a path to the text that was written into this file of the assistant. */
    files: new Map<string, string>(),
  }
  // Holds a read back until `background` resolves. While that promise is pending, a test sees the
  // card as it is before its data arrives.
  const answer = async <Data>(data: Data) => {
    await background
    return { success: true, data } as const
  }
  const failure = (message: string) => ({ success: false, error: { message } }) as const
  // The server's copy of the event. `detail` comes last and can replace the etag too.
  // `updateEvent` assigns a new object here, and later reads return it.
  let event = exampleEvent({ etag: '"1"', ...detail })
  const tracked = recordCalls()
  const { push } = openPageBridge({
    tracking: { event: tracked.answer },
    log: { forward: recordCalls().answer },
    auth: { getSession: async () => null },
    userCenter: { getInfo: async () => ({ calendarP1Enabled: true }) as UserCenterInfo },
    mail: { listAccounts: () => answer(accounts), searchContacts: () => answer([]) },
    calendar: {
      listAccounts: () => answer({ accounts: [CALENDARS], defaultAccountId: null, sourcesConnected: false }),
      listCalendars: async () => {
        await background
        return { success: false, error: { message: 'refused' } }
      },
      // Without a network the refusal comes at once, without waiting for `background`.
      getNotificationSettings: () =>
        server.isOut
          ? failure('Network offline')
          : answer({ defaultReminderMinutes: 10 as const, enabled: true }),
      getEvent() {
        if (server.isOut) return failure('Network offline')
        // The count is compared before it is lowered. With `failedReads` at 1, the first read is
        // refused and leaves 0, and the second one succeeds. Reads without a network return
        // earlier and do not use up the count.
        if (server.failedReads-- > 0) return failure('refused')
        // An empty `newestEtag` spreads nothing, so the event keeps its own etag. Otherwise the
        // read returns the newer one, as if somebody else had saved.
        return answer({ ...event, ...(server.newestEtag && { etag: server.newestEtag }) })
      },
      uploadAttachment: () =>
        answer({ eventId: event.id, event: { ...event, etag: '"2"' }, refreshRequired: false }),
      updateEvent: async change => {
        server.updates.push(change)
        // A change with another etag than the event's is a conflict, and a change without an etag
        // is accepted. It is recorded in `updates` in both cases.
        if (change.etag && change.etag !== event.etag)
          return { success: false, error: { message: 'refused', code: 'conflict' } }
        // A missing start or end keeps its present value. The other fields of the change are not
        // taken over into the event.
        const { startTime = event.startTime, endTime = event.endTime } = change
        event = { ...event, startTime, endTime }
        return { success: true, data: { eventId: 'event', htmlLink: '', event: { ...event, etag: '"2"' } } }
      },
    },
    nativeAgent: {
      homeProjectFiles: async () => {
        // The path serves as download address too, which lets `homeFetchFileText` find the text by
        // the `url` it receives. A path that was not written gives an empty text there.
        const files = [...server.files.keys()].map(path => ({
          name: path,
          path,
          kind: 'file',
          downloadUrl: path,
        }))
        return { success: true, data: files }
      },
      homeFetchFileText: async ({ url }) => ({ success: true, data: server.files.get(url) ?? '' }),
      projectFileSave: async ({ path, content }) => {
        server.files.set(path, content)
        return { success: true, data: {} }
      },
      calendarConfirm: async request => {
        // Recorded before the wait, so a test can look at the request while the answer is still
        // held back by `whileConfirming`.
        server.confirmed.push(request)
        await server.whileConfirming
        // Evaluated after the wait, so a test may still set `newestEtag` or `refusal` in the
        // meantime. With `newestEtag` at `"3"`, a request with `"1"` is answered with `conflict`,
        // even if `refusal` names another code. If both fields are empty, the save succeeds.
        const isOutdated = server.newestEtag !== '' && request.etag !== server.newestEtag
        const code = isOutdated ? 'conflict' : server.refusal
        return code
          ? { success: false, error: { message: 'refused', code } }
          : { success: true, data: { eventId: request.eventId ?? 'new', htmlLink: '' } }
      },
    },
  })
  const results: CardSuccess[] = []
  const handedOver: CalendarAttachPayload[] = []
  const card = ref<InstanceType<typeof ActionCard>>()
  // Spread last in `drawCard`, so these handlers win over handlers of the same name in `props`.
  const listeners = {
    onSuccess: (result: CardSuccess) => results.push(result),
    onAgentAttach: (event: CalendarAttachPayload) => handedOver.push(event),
  }
  const intents: ShellIntent[] = []
  // Collects the intents instead of acting on them. `register` accepts a handler without ever
  // calling it, and returns a function that does nothing.
  const bus = { post: (intent: ShellIntent) => void intents.push(intent), register: () => () => {} }
  // Used as the card's key. A new number makes Vue discard the card with its state and mount a
  // fresh one, which is how `reopen` works.
  const opened = ref(1)
  const drawCard = () =>
    h(ActionCard, { key: opened.value, ref: card, showCancel: true, ...props, ...listeners })
  // The callback reads `$pinia` from the app, so the store must be installed before it runs. The
  // agent port then works on the same stores as the card.
  showComponent({ render: drawCard }, {}, (app: App) =>
    app
      .provide(DESCRIPTION_EDITOR_COMPONENT_KEY, SignatureEditor)
      .provide(QORCAL_AGENT_PORT_KEY, createQorcalAgentPort(app.config.globalProperties.$pinia))
      .provide(AGENT_DOCK_KEY, createAgentDock({}))
      .provide(SHELL_INTENT_BUS_KEY, bus),
  )
  // Set directly, because `listAccounts` answers after `background`. The card thus has its
  // calendar account even while the reads are held back.
  useCalendar().calendarAccounts = [CALENDARS]
  await nextTick()
  return {
    server,
    results,
    handedOver,
    intents,
    card,
    tracked: tracked.calls,
    // The server is back before the state is announced, so a read that the card makes in response
    // is answered. The server comes back whatever `state` says.
    reconnect(state: NetworkState = 'online'): void {
      server.isOut = false
      push('mail', 'onOpsNetworkStateChanged', { state })
    },
    signOut: () => push('auth', 'onLoggedOut', { reason: 'user_initiated' }),
    /** Closes the card, and opens another one for the same event. */
    async reopen(): Promise<void> {
      // The server keeps its event, files and records, so the new card reads what the last one has
      // saved.
      opened.value += 1
      await nextTick()
    },
  }
}

/**
 * Builds the action that changes the example event. Its etag equals the default one in `openCard`,
 * so a save does not conflict unless a test changes one of them. `fields` can replace the etag and
 * the account's address.
 */
export const edit = (fields: Partial<CalendarEvent> = {}): QorcalAction =>
  calendarEventToQorcal(exampleEvent({ etag: '"1"', accountEmail: ACCOUNT.email, ...fields }), 'modify', ZONE)
