/*
 * Checks that the event builders send coarse values, leave out unknown ones and let no address
 * through. The first three tests compare whole events, written as one line by `lineOf`, with the
 * expected text. The last test doesn't choose its builders by hand: it calls the exports of six
 * modules, apart from two, with the same input. A new builder in one of them is thus tested
 * without a change here.
 */
import { expect, test } from 'vitest'
import * as agentEvents from './agent-events.ts'
import * as brainEvents from './brain-events.ts'
import type { TelemetryEvent } from './build-event.ts'
import * as calendarEvents from './calendar-events.ts'
import * as imapEvents from './imap-connect-events.ts'
import * as mailEvents from './mail-events.ts'
import * as screenEvents from './mail-screen-events.ts'

/**
 * Keeps the properties in the order in which the builder added them, so the expected lines fix
 * that order too. An undefined property would show up as "key:undefined", which is how these lines
 * also prove that unknown values are missing.
 */
const lineOf = ({ name, properties }: TelemetryEvent) =>
  [name, ...Object.entries(properties).map(([key, value]) => `${key}:${value}`)].join(' ')

test('mail screens report coarse values and leave out unknown ones', () => {
  const opened = screenEvents.buildMailEmailOpened({
    source: 'list',
    isDraft: false,
    wasUnread: true,
    hasAttachment: false,
    threadSize: 3,
    folder: 'aggregate:inbox',
    provider: null,
    bodyCached: true,
    emailId: '18c2f0',
    threadId: null,
    accountId: 'imap-ann@example.org',
  })
  // Without an argument the count is undefined, which stands for an unknown number of recipients.
  const forwarded = (recipientCount?: number) =>
    screenEvents.buildForwardToDezarudConfirm({
      provider: null,
      targetKind: 'channel',
      retry: false,
      recipientCount,
    }).properties
  const snoozed = (hoursAhead: number) =>
    screenEvents.buildMailSnoozeSet({ preset: 'custom', surface: 'list', hoursAhead }).properties
  const seen = screenEvents.buildMailSnoozeAckSucceeded({
    earlyWake: false,
    locallyResurfaced: true,
    durationMs: -12,
    serverAcknowledged: false,
    localMark: 'none',
  })

  // The null provider and the null thread leave no trace in the line, the 3 mails appear as "2-5",
  // and the folder only as "aggregate".
  expect(lineOf(opened)).toBe(
    'mail_email_opened domain:mail event_version:1 source:list is_draft:false was_unread:true has_attachment:false thread_size_bucket:2-5 folder_type:aggregate body_cached:true email_id_hash:d56d24f4704b account_id_hash:8898fbfb7fe2',
  )
  // Shows both limits and the rounding: 0 is raised to 1, 2.6 becomes 3, and 17 is lowered to 5.
  expect([0, 2.6, 17].map(count => forwarded(count).recipient_count)).toEqual([1, 3, 5])
  expect(forwarded()).not.toHaveProperty('recipient_count')
  // The forwarding events keep a null provider, unlike the event for an opened e-mail above.
  expect(forwarded().provider).toBeNull()
  // The first range takes everything up to 0, so -3 belongs to it, and 0.4 is rounded down into
  // it. 1.6 becomes 2 and so falls into "2-5".
  expect([-3, 0.4, 1.6].map(hours => snoozed(hours).hours_ahead_bucket)).toEqual(['0', '0', '2-5'])
  expect(lineOf(seen)).toBe(
    'mail_snooze_ack_succeeded domain:mail event_version:1 early_wake:false locally_resurfaced:true duration_ms:0 server_acknowledged:false local_mark:none',
  )
})

test('events of an IMAP setup name only known profiles, and a cause only if there is one', () => {
  // The profile is a host name and not a known profile, so it has to come out as "unknown". The
  // empty error code must be left out, and 7.5 stays unrounded in these events.
  const failure = { profile: 'mail.example.org', error_code: '', attempt_number: 2, duration_ms: 7.5 }
  const failed = (cause: object) =>
    lineOf(imapEvents.buildImapConnectFailed({ ...failure, is_reconnect: false, ...cause }))

  expect(failed({ reason: '', discovery_kind: null })).toBe(
    'mail_imap_connect_failed domain:mail event_version:1 profile:unknown attempt_number:2 duration_ms:7.5 is_reconnect:false',
  )
  // The pattern is tied to the end of the line, so the three facts about the cause must come last
  // and in this order.
  expect(failed({ reason: 'tls_failed', server: 'smtp', discovery_source: 'mx' })).toMatch(
    / is_reconnect:false reason:tls_failed server:smtp discovery_source:mx$/,
  )
  expect(lineOf(imapEvents.buildImapConnectFlowOpened({ is_reconnect: true }))).toBe(
    'mail_imap_connect_flow_opened domain:mail event_version:1 is_reconnect:true',
  )
})

test('builds the events of the assistant and the calendar', () => {
  const preview = { type: 'file', hasDownloadUrl: true, source: 'chat' }
  const quickAction = { surface: 'home', action: 'archive', durationMs: 1234.6 }
  // The query is more than the event may carry: the expected line has its length, 5, but not the
  // word.
  const search = { calendar_count: 2, query_length: 5, partial: false, query: 'dentist' }
  const events = [
    agentEvents.buildAgentFilePreviewUnsupported({ ...preview, ext: 'photoshopdoc' }),
    agentEvents.buildAgentFilePreviewUnsupported({ ...preview, ext: '' }),
    agentEvents.buildAgentTodoQuickActionResult({ ...quickAction, result: 'success', reason: 'ipc' }),
    agentEvents.buildAgentTodoQuickActionResult({ ...quickAction, result: 'failed', reason: 'ipc' }),
    agentEvents.buildAgentDezarudChatOutcome({ outcome: 'started', operation: 'open' }),
    calendarEvents.buildCalendarSearchEvent('calendar_search_started', search),
    calendarEvents.buildFreeBusyQueryFailed({
      platform: 'google',
      attendeeCount: 12,
      reason: 'mail/not-found',
    }),
    brainEvents.buildBrainResultsShown({ categoryCount: 4, itemCount: 17, surface: 'manage_page' }),
  ]
  // The version is taken out only to shorten the lines. The extension "photoshopdoc" is cut to ten
  // characters and an empty one becomes "none". The result of a quick action decides the event's
  // name, and a success drops the reason even though one was given.
  expect(events.map(lineOf).map(line => line.replace(' event_version:1', ''))).toEqual([
    'agent_file_preview_unsupported domain:agent type:file ext:photoshopd has_download_url:true source:chat',
    'agent_file_preview_unsupported domain:agent type:file ext:none has_download_url:true source:chat',
    'agent_todo_quick_action_succeeded domain:agent surface:home action:archive duration_ms:1235',
    'agent_todo_quick_action_failed domain:agent surface:home action:archive duration_ms:1235 reason:ipc',
    'agent_dezarud_chat_started domain:agent operation:open',
    'calendar_search_started domain:calendar calendar_count:2 query_length:5 partial:false',
    'calendar_freebusy_query_failed domain:calendar platform:google attendee_count_bucket:11-20 reason:mail/not-found',
    'emailbrain_results_shown domain:brain category_count:2-5 item_count:11-20 surface:manage_page',
  ])
})

test('no event contains an address, whatever id or error it is given', () => {
  const address = 'ann@example.org'
  const ids = ['accountId', 'emailId', 'threadId', 'projectId', 'folder', 'toFolder', 'watcherInstanceId']
  const words = ['profile', 'code', 'errorCode', 'error_code', 'errorType', 'reason', 'undoFailReason']
  // Every listed id, code and reason gets the address. Other fields except `ext` are missing, so
  // the builders also have to bear undefined where their types promise a value.
  const input = { ext: '', ...Object.fromEntries([...ids, ...words].map(name => [name, address])) }
  // The callers of these two choose the name of the event.
  const { buildMailOneClickTidy: _tidy, ...mail } = mailEvents
  const { buildCalendarSearchEvent: _search, ...calendar } = calendarEvents
  // Takes every export of the modules, so one that isn't a function would break the loop below.
  const builders = [mail, screenEvents, imapEvents, agentEvents, brainEvents, calendar].flatMap(Object.values)
  for (const build of builders) {
    const event = (build as (input: object) => TelemetryEvent)(input)
    expect(event.name).toMatch(/^[a-z_]+$/)
    // Searches the whole event as text, so the address is found in whichever property it turns up.
    expect(JSON.stringify(event)).not.toContain(address)
  }
})
