/*
 * Runs the interactions of the home against a simulated backend and checks their effect on the
 * mailbox, the dialog, the preview and the prompt. `openHome` joins the parts of the feed with a
 * list from `listOf`, whose previewed events a test sets directly. A test typically replaces an
 * answer with `intercept`, triggers an interaction and waits for the outcome, because events are
 * read asynchronously. The answer has to be replaced before the step that causes the request.
 */
import { expect, test } from 'vitest'
import { computed, effectScope, nextTick, reactive, toRefs } from 'vue'
import { todoOfMail } from '#local-backend/agent/todos/todo-records.ts'
import { suggestedTodos } from '#local-backend/agent/todos/todos.ts'
import { mailboxes } from '#local-backend/mail/mailboxes.ts'
import { useAppToast } from '#renderer/core/toasts.ts'
import { useMail } from '#renderer/mail/mail-facade.ts'
import { useEmailStore } from '#renderer/mail/store/email/email-store.ts'
import type { CalendarEvent, GetEventParams } from '#shared/types/calendar-event.ts'
import { afterUse } from '#tests/support/after-use.ts'
import { exampleEvent } from '#tests/support/example-event.ts'
import { setUpActionFile } from '#tests/support/set-up-action-file.ts'
import { openConversations } from '#tests/support/store/open-conversations.ts'
import { waitFor } from '#tests/support/wait-for.ts'
import { useNativeAgentShellStore } from '../agent-shell-store.ts'
import { createFeedContext } from './feed/context.ts'
import { navigation } from './feed/navigation.ts'
import type { FeedSection } from './feed/state.ts'
import { todoActions } from './feed/todo-actions.ts'
import type { AgentHomeFeed } from './feed/todo-feed.ts'
import { todoPills } from './feed/todo-pills.ts'
import { useTodoInteractions } from './todo-interactions.ts'
import type { CalendarFollowUp } from './todo-pill.ts'

/** The event in the preview: a meeting or an e-mail invitation. */
type Previewed = { event: CalendarEvent | null; invitation: CalendarEvent | null }

/**
 * Supplies what the parts of the feed need from a list: one section with the to-dos of the shell,
 * and the events in the preview. Those are computed from `previewed`, so assigning
 * `previewed.event` acts like the selection of another to-do.
 */
const listOf = (previewed: Previewed, { shell }: ReturnType<typeof createFeedContext>) => ({
  todoSections: computed((): readonly FeedSection[] => [
    {
      key: 'needs_you',
      label: 'Needs you',
      collapsible: false,
      bulkClear: false,
      deletedFromTaxonomy: false,
      todos: shell.todos,
    },
  ]),
  sectionRows: ({ todos }: FeedSection) => todos,
  isSectionExpanded: () => false,
  previewCalendarEvent: computed(() => previewed.event),
  previewInviteEvent: computed(() => previewed.invitation),
  calendarEventOrFallback: () => previewed.event,
  loadTodayEvents: async () => {},
})

const followUp = (kind: CalendarFollowUp['kind']): CalendarFollowUp => ({
  key: kind,
  kind,
  label: kind,
  icon: 'calendar',
})

/** The event that a to-do describes when no calendar on this device contains it. */
const unlistedEvent = (): CalendarEvent => {
  const { accountId: _, calendarId: __, ...named } = exampleEvent()
  return named
}

/**
 * Creates a to-do about a new message in the Gmail account. Its mail should move to the folder "Larch", which does not exist
 * yet.
 */
const openHome = async () => {
  const { backend, main, window, usageEvents } = await openConversations()
  const gmail = backend.store.of(mailboxes).of('gmail')
  const suggested = backend.store.of(suggestedTodos)
  for (const { id } of suggested.list()) suggested.remove(id)
  const message = gmail.deliver({ subject: 'Boards' })
  const moving = {
    id: 'm',
    kind: 'quick',
    label: 'File',
    prompt: 'File it',
    action_type: 'move',
    suggested_folder: 'Larch',
  }
  const brief = { intro: 'They lie in the yard.', sections: [], agent_can_do: [moving] }
  suggested.put(todoOfMail(gmail, message, { id: 'boards', text: 'Count the boards', brief }))

  const context = createFeedContext()
  const previewed: Previewed = reactive({ event: null, invitation: null })
  const list = listOf(previewed, context)
  // Each step takes the result of an earlier one: the keys need the list, the changes need the
  // keys, and the pills need the changes. The order is therefore fixed.
  const keys = setUpActionFile(navigation, context, list)
  const changes = setUpActionFile(todoActions, context, keys)
  const actions = { ...list, ...keys, ...changes, ...setUpActionFile(todoPills, context, changes) }
  // `toRefs` keeps the feed tied to the state, so that a write such as `feed.calendarEvents = []`
  // reaches `context.state`. A plain spread would only copy the values.
  const feed = reactive({ ...toRefs(context.state), ...actions }) as unknown as AgentHomeFeed
  // Collects in one list what would reach the prompt and the user: an array of arguments for a
  // prompt, and a plain string for the error message.
  const asked: unknown[] = []
  const note = async (...given: readonly unknown[]) => void asked.push(given)
  // The scope takes the role of the component. Stopping it ends the watchers made inside, which is
  // how `leave` imitates that the user leaves the home.
  const scope = effectScope()
  afterUse(() => scope.stop())
  const interactions = scope.run(() =>
    useTodoInteractions({
      feed,
      prompt: { seedFromTodo: note, runOnEvent: note },
      showSkillErrorToast: () => void asked.push('The skill cannot be read'),
    }),
  )
  if (!interactions) throw new Error('The scope has ended')
  const shell = useNativeAgentShellStore()
  shell.openTodos()
  await waitFor('the to-do', () => shell.todos.length === 1)
  return {
    main,
    gmail,
    message,
    window,
    usageEvents,
    asked,
    feed,
    previewed,
    interactions,
    leave: () => scope.stop(),
    // Reads the to-do anew on each call, because an object kept from before could miss a later
    // change, such as its completion.
    todo: () => shell.todos[0] ?? expect.fail('There is no to-do'),
  }
}

test('a row offers to move its mail once the folder exists, and then does it in one press', async () => {
  const { gmail, message, window, usageEvents, interactions, todo } = await openHome()
  // Without this wait, the row could lack its action merely because nothing has been looked up
  // yet, and the check would not prove that the missing folder is the reason.
  await waitFor('the mailboxes', () => window.callsOf('locateEmail').length > 0)
  expect(interactions.rowQuickActions(todo())).toEqual([])

  gmail.addFolder({ id: 'Label_larch', name: 'Larch', wellKnownName: null, parentId: null })
  // The refresh is part of the condition and so repeats, which means the test does not depend on
  // the first one already bringing the new folder.
  await waitFor('the list of folders', async () => {
    await useMail().refreshAccounts()
    return interactions.rowQuickActions(todo()).length > 0
  })
  const [pill] = interactions.rowQuickActions(todo())
  if (!pill) throw new Error('There is no pill')
  expect(interactions.rowPillLabel(todo(), pill)).toBe('Move to Larch')
  interactions.onRowQuickAction(todo(), pill)
  // Checked before the wait for the move, so the click must be tracked at once and not only after
  // the move has succeeded.
  expect(usageEvents().at(-1)).toMatchObject([
    'agent_todo_quick_action_clicked',
    { surface: 'row', action: 'move', route: 'direct', prefilled: true },
  ])
  await waitFor('the move', () => gmail.find(message.id)?.folderIds.includes('Label_larch'))
  await waitFor('the to-do to be completed', () => todo().status === 'completed')
})

test('folders of an account are no longer offered after the user has removed it', async () => {
  const { gmail, window, interactions, feed, todo } = await openHome()
  gmail.addFolder({ id: 'Label_larch', name: 'Larch', wellKnownName: null, parentId: null })
  await useMail().refreshAccounts()
  feed.selectPreview(todo())
  // Covers the row and the preview together. The first wait needs both to offer the folder, the
  // second needs neither to do so, hence `every` there and `some` here.
  const isOffered = () => [
    interactions.rowQuickActions(todo()).length > 0,
    interactions.previewMoveFoldersState.value === 'ready',
  ]
  await waitFor('the folder', () => isOffered().every(Boolean))
  window.push('onAccountsUpdated', { accounts: [], source: 'server' })
  await waitFor('the removal', () => !isOffered().some(Boolean))
})

test('a message opens only once at a time, and only if a connected account contains it', async () => {
  const { message, gmail, usageEvents, interactions, todo, leave } = await openHome()
  const emails = useEmailStore()
  // The second call is ignored while the first still looks up the account. The target alone cannot
  // show that; the single 'opened' among the tracked events below does.
  await Promise.all([interactions.openTodoInMailbox(todo()), interactions.openTodoInMailbox(todo())])
  const target = { emailId: message.id, accountId: gmail.accountId }
  expect(emails.pendingOpenEmail).toEqual(target)

  emails.pendingOpenEmail = null
  // This address belongs to no account, so the attempt is tracked as 'account_unresolved' and
  // reported to the user. The next to-do has no address at all and is dropped before either
  // happens, which leaves two tracked events and one message.
  const meta = { accountEmail: 'nobody@mail.test', messageId: 'elsewhere' }
  await interactions.openTodoInMailbox({ ...todo(), meta })
  await interactions.openTodoInMailbox({ ...todo(), meta: { messageId: message.id } })
  expect(emails.pendingOpenEmail).toBe(null)
  const opened = usageEvents().filter(([name]) => name === 'agent_todo_mailbox_opened')
  expect(opened.map(([, properties]) => properties)).toMatchObject([
    { result: 'opened' },
    { result: 'account_unresolved' },
  ])
  expect(useAppToast().toasts.value.map(({ text }) => text)).toEqual(['This e-mail could not be loaded.'])

  // The scope stops while the account is still being looked up. When the lookup ends, the scope is
  // no longer active, so the message must not open on another screen.
  const opening = interactions.openTodoInMailbox(todo())
  leave()
  await opening
  expect(emails.pendingOpenEmail).toBe(null)
})

test('the dialog opens with all details of an event on another day', async () => {
  const { window, interactions, previewed } = await openHome()
  // The preview gets the event without its account and calendar. The expected `calendarId` below
  // can therefore come only from the full event that the backend returns.
  const { accountId, calendarId, ...named } = exampleEvent()
  const known = exampleEvent({ attendees: [{ email: 'ben@mail.test', optional: false }], isOrganizer: true })
  window.calendar.intercept('getEvent', () => ({ success: true, data: known }))
  previewed.event = named
  const { events, quickAction, closeQuickAction } = interactions
  // Opened before the full event has arrived, the dialog would lack the guests.
  await waitFor('the guests', () => events.event.value?.attendees)

  // Closes the dialog first, so that the result stems from the given step and not from the one
  // before.
  const open = (run: () => void) => {
    closeQuickAction()
    run()
    return quickAction.value
  }
  const { title } = known
  expect(open(() => events.onCalendarFollowUp(followUp('cal-modify')))).toMatchObject({
    title: 'Edit event',
    event: { action: 'modify', summary: title, attendees: ['ben@mail.test'], calendarId },
    deleteTitle: 'Delete event',
    deleteEvent: { action: 'delete', eventId: known.id },
  })
  expect(open(() => events.onCalendarFollowUp(followUp('cal-respond')))).toMatchObject({
    title: 'Answer the invitation',
    event: { action: 'respond' },
  })
  expect(open(events.onCalDuplicate)).toMatchObject({
    title: 'Duplicate',
    event: { action: 'create', summary: title },
  })
  // The backend does not allow this user to forward the event itself.
  expect(open(events.openCalForwardCard)).toMatchObject({
    title: 'Forward a copy',
    event: { action: 'create', forwardCopy: true },
  })
  expect(open(events.onCalAddGuests)).toMatchObject({
    title: 'Edit event',
    event: { action: 'modify' },
    startsWithGuests: true,
  })

  // Attaching opens no dialog. It leaves a request in the shell, with the account from the full
  // event.
  events.onCalendarFollowUp(followUp('cal-attach'))
  expect(useNativeAgentShellStore().pendingAttach).toMatchObject({
    kind: 'calendar',
    event: { event_id: known.id, account_id: accountId },
  })
  // Without an event nothing opens, and `open` returns the null that the closing has left.
  previewed.event = null
  expect(open(events.onCalDuplicate)).toBe(null)
})

test('a meeting that is in two accounts is changed in the one of the to-do', async () => {
  const { window, interactions, previewed } = await openHome()
  const { accountId, ...named } = exampleEvent()
  const copyOf = (accountEmail: string) => ({ ...named, accountEmail })
  // The answer repeats the account of the request, so the result reveals which copy was asked for.
  window.calendar.intercept('getEvent', (_, event) => ({
    success: true,
    data: exampleEvent({ accountEmail: (event as { accountEmail: string }).accountEmail, title: 'Read' }),
  }))
  const { event, onCalendarFollowUp } = interactions.events
  previewed.event = copyOf('work@mail.test')
  await waitFor('the first copy', () => event.value?.title === 'Read')
  // The follow-up comes right after the switch, without a wait, when only the first copy has been
  // read. Its details must not be used, or the event would be deleted in the wrong account.
  previewed.event = copyOf('home@mail.test')
  onCalendarFollowUp(followUp('cal-delete'))
  expect(interactions.quickAction.value).toMatchObject({ event: { accountEmail: 'home@mail.test' } })
})

// The columns hold the status of the failed read, the to-do that is expected in the preview
// afterwards, and the event that the list contains by then.
test.each([
  ['stays when a changed event cannot be read for the moment', 503, 'boards', exampleEvent()],
  ['closes when the event is gone', 404, null, exampleEvent()],
  ['closes when the event is gone, and today’s list tells it first', 404, null, unlistedEvent()],
])('the preview %s', async (_, status, previewedId, listedNow) => {
  const { window, interactions, previewed, feed, todo } = await openHome()
  feed.selectPreview(todo())
  previewed.event = exampleEvent()
  window.calendar.intercept('getEvent', (_answer, request) => {
    expect(request).toMatchObject({ reportFailure: true })
    // The list changes before the failure arrives. In the third case, the event has already lost
    // its account by that time, and the 404 must still close the preview.
    previewed.event = listedNow
    return { success: false, error: { message: 'No', status } }
  })
  interactions.events.onCalendarFollowUp(followUp('cal-modify'))
  await interactions.onQuickActionSuccess()
  expect(feed.previewTodo?.id ?? null).toBe(previewedId)
})

test('the preview of an invitation is updated when its event changes in the calendar', async () => {
  const { window, interactions, previewed, feed } = await openHome()
  const { event } = interactions.events
  // Changes only what the backend would answer. Something else has to cause the next read, such as
  // a new preview or a change in the calendar.
  const rename = (title: string) =>
    window.calendar.intercept('getEvent', () => ({ success: true, data: exampleEvent({ title }) }))
  rename('Answered')
  // The feed had found this version before the user opened another to-do and came back.
  previewed.invitation = exampleEvent()
  await waitFor('the answer', () => event.value?.title === 'Answered')
  rename('Postponed')
  // Assigning a new array signals a change in the calendar and makes the event be read again,
  // although the array is empty.
  feed.calendarEvents = []
  await waitFor('the change', () => event.value?.title === 'Postponed')

  window.calendar.intercept('getEvent', () => ({ success: false, error: { message: 'No connection' } }))
  // Leaves the invitation and returns to it while reading fails. The wait after each assignment
  // lets the watchers see both values; otherwise they would run once, with the last one. The
  // failure has no status 404, so the version read last must remain.
  for (const invitation of [null, exampleEvent()]) {
    previewed.invitation = invitation
    await nextTick()
  }
  expect(event.value?.title).toBe('Postponed')
})

test('a deleted event can no longer be changed, while an open invitation can still be answered', async () => {
  const { window, interactions, previewed, feed, todo } = await openHome()
  const { accountId: _, ...named } = exampleEvent()
  const { event, reloadEvent } = interactions.events
  const find = () => window.calendar.intercept('getEvent', () => ({ success: true, data: exampleEvent() }))
  const remove = () =>
    window.calendar.intercept('getEvent', () => ({ success: false, error: { message: 'Gone', status: 404 } }))
  feed.selectPreview(todo())
  remove()
  previewed.invitation = named
  // The event has not been found so far, so the 404 leaves no entry for the to-do. After a
  // successful read, the same answer stores null instead, which is why the test checks `has` here
  // and `get` further down.
  expect(await reloadEvent()).toBe(false)
  expect(feed.inviteEvents.has('boards')).toBe(false)
  find()
  await reloadEvent()
  interactions.events.onCalendarFollowUp(followUp('cal-modify'))
  remove()
  feed.calendarEvents = []
  await waitFor('the end of the invitation', () => feed.inviteEvents.get('boards') === null)
  previewed.invitation = null
  // The dialog has deleted the event, and the calendar was updated before this call.
  await interactions.onQuickActionSuccess()
  expect(feed.previewTodo).toBe(null)

  find()
  // Only the version from the backend has an account, so `accountId` tells whether it or the plain
  // entry of the list is in use. The copy is a new object each time, since assigning the same one
  // again would not count as a change.
  previewed.event = { ...named }
  await waitFor('the meeting', () => event.value?.accountId !== undefined)
  remove()
  previewed.event = { ...named }
  await waitFor('the end of the meeting', () => event.value?.accountId === undefined)
})

test('the form of a meeting that was changed elsewhere opens again with the latest version', async () => {
  const { window, interactions, previewed } = await openHome()
  previewed.event = exampleEvent({ etag: '"1"' })
  const { events, quickAction, closeQuickAction } = interactions
  events.onCalendarFollowUp(followUp('cal-modify'))
  expect(quickAction.value).toMatchObject({ event: { etag: '"1"' } })
  // Returns the new version only if the request asks for a refresh from the provider. A read
  // without `refreshProvider` would keep the first etag, and the wait below would fail.
  window.calendar.intercept('getEvent', (_, request) => {
    const isNewest = (request as GetEventParams).refreshProvider === true
    return { success: true, data: exampleEvent({ etag: isNewest ? '"2"' : '"1"' }) }
  })
  // No other step here touches the event, so closing the dialog has to cause the refresh by
  // itself.
  closeQuickAction()
  await waitFor('the newest version', () => events.event.value?.etag === '"2"')
  events.onCalendarFollowUp(followUp('cal-modify'))
  expect(quickAction.value).toMatchObject({ event: { etag: '"2"' } })
})

test('a skill is added to the prompt with its instructions, and a failure to load it is reported', async () => {
  const { main, asked, previewed, interactions, todo } = await openHome()
  previewed.event = exampleEvent()
  // Both calls start together, but the prompt may receive the skill only once, as a second call is
  // ignored while the first is loading.
  await Promise.all([
    interactions.applyMeetingPrep(todo(), 'Prepare'),
    interactions.applyMeetingPrep(todo(), 'Prepare'),
  ])
  expect(asked).toEqual([
    [
      expect.objectContaining({ event_id: 'event' }),
      { slug: 'meeting-prep', displayName: 'Prepare', bodyMd: expect.stringMatching(/./) },
    ],
  ])
  expect(interactions.applyingSkillSlug.value).toBe(null)

  // The request succeeds, but the text is blank. Instructions without content count as a failure,
  // so the user gets the message and the prompt stays as it was.
  main.intercept('homeSkillBody', () => ({ success: true, data: ' ' }))
  await interactions.applyMeetingPrep(todo(), 'Prepare')
  expect(asked.slice(1)).toEqual(['The skill cannot be read'])
})
