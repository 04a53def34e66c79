/*
 * Checks what the mail builders put into an event, and the rule of buildEvent that they rely on
 * for optional input. Expected events are written as one line of text, which makes the order of
 * the properties part of the test.
 */
import { expect, test } from 'vitest'
import { buildEvent, type TelemetryEvent } from './build-event.ts'
import {
  buildMailAction,
  buildMailActionResult,
  buildMailImapSyncOutcome,
  buildMailImapWatchState,
  buildMailMarkAllReadFailed,
  buildMailOneClickTidy,
  buildMailSmtpSendResult,
} from './mail-events.ts'

test('leaves out absent and empty values, and keeps all others', () => {
  // Only undefined and the empty string disappear; null, false and 0 are values in their own
  // right. The domain and version come ahead of the given properties.
  expect(buildEvent('app', 'opened', { a: undefined, b: '', c: null, d: false, e: 0 })).toEqual({
    name: 'opened',
    properties: { domain: 'app', event_version: 1, c: null, d: false, e: 0 },
  })
})

test('events have coarse values in a fixed order', () => {
  // Each line holds the name, the domain, the version 1 and then the remaining values. A property
  // left out leaves no gap: the first case has no value for to_folder_type, so 'inbox' is followed
  // directly by the false of merged.
  const cases: readonly (readonly [TelemetryEvent, string])[] = [
    [
      buildMailAction({
        action: 'move',
        source: 'toolbar',
        scope: 'batch',
        count: 30,
        folder: 'INBOX',
        merged: 0,
        offline: false,
        undoFailReason: '',
        accountId: 'imap-ann@example.org',
      }),
      'mail_action mail 1 move toolbar batch 21-50 inbox false false 8898fbfb7fe2',
    ],
    [
      buildMailActionResult({ action: 'star', result: 'success', durationMs: 12.6, attemptCount: 1 }),
      'mail_action_result mail 1 star success 13 1',
    ],
    [
      buildMailMarkAllReadFailed({ folder: 'Family', durationMs: 12.4, errorType: 'http_5xx' }),
      'mail_mark_all_read_failed mail 1 custom 12.4 http_5xx folder',
    ],
    [
      buildMailImapSyncOutcome({
        profile: 'someone',
        source: 'delta',
        status: 'ok',
        durationMs: -4,
        intervalMs: -1,
      }),
      'mail_imap_sync_outcome mail 1 imap unknown delta ok 0 0',
    ],
    [
      buildMailImapWatchState({ profile: 'icloud', state: 'waiting', backoffMs: null }),
      'mail_imap_watch_state mail 1 imap icloud waiting',
    ],
    [
      buildMailSmtpSendResult({
        profile: 'custom',
        status: 'rejected',
        errorCode: 'EENVELOPE',
        route: 'native',
        attempt: 2,
        durationMs: 12.5,
        hasAttachments: false,
        recipientCount: 2.9,
      }),
      'mail_smtp_send_result mail 1 imap custom rejected EENVELOPE native 2 13 false 2',
    ],
    [
      buildMailOneClickTidy('mail_one_click_tidy_plan_started', { scope: 'week' }),
      'mail_one_click_tidy_plan_started mail 1 week',
    ],
  ]
  // Moving a property within a builder changes the joined text and fails here, even if its value
  // stays the same.
  for (const [{ name, properties }, expected] of cases)
    expect([name, ...Object.values(properties)].join(' ')).toBe(expected)
})
