/*
 * Checks the way of a usage event from the functions that screens call, through `track`, to the
 * bridge of the main process. The first test compares names and properties as they arrive there;
 * the second breaks the bridge in different ways and expects the caller to notice nothing.
 */
import { afterEach, expect, test } from 'vitest'
import { BRIDGE_GLOBAL } from '#shared/bridge/vedovud-bridge.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { recordCalls } from '#tests/support/page/recorded-calls.ts'
import { agentTelemetry } from './agent-telemetry.ts'
import { calendarTelemetry } from './calendar-telemetry.ts'
import { featureFunnel } from './feature-funnel.ts'
import { mailTelemetry } from './mail-telemetry.ts'
import { useTracking } from './use-tracking.ts'

afterEach(() => {
  // The bridge is a global, so one left behind would answer the next test, which starts without
  // any.
  Reflect.deleteProperty(globalThis, BRIDGE_GLOBAL)
})

test('screens report without waiting, each event with its own properties', async () => {
  const events = recordCalls<[name: string, properties: object]>()
  openPageBridge({ tracking: { event: events.answer } })
  const { track } = useTracking()
  const agent = { domain: 'agent', event_version: 1 }
  const calendar = { domain: 'calendar', event_version: 1 }
  const replyFromList = {
    domain: 'mail',
    event_version: 1,
    feature: 'reply',
    platform: 'desktop',
    surface: 'mail_list',
  }

  mailTelemetry.snoozeHistoryTooltipShown()
  agentTelemetry.slashOtherSkillsExpanded({ count: 0 })
  calendarTelemetry.weekStartChanged(1)
  calendarTelemetry.weekStartChanged(6)
  calendarTelemetry.hideWeekendsChanged(true)
  calendarTelemetry.freeBusyViewToggled('full_day')
  featureFunnel.view('reply', { surface: 'mail_list', accountProvider: 'gmail' })
  featureFunnel.start('reply', { surface: 'mail_list' })
  // The feature becomes part of the event's name, and `dims` are laid flat among the other
  // properties.
  featureFunnel.ok('reply', { surface: 'mail_list', dims: { attachments: 2 } })
  featureFunnel.fail('reply', { surface: 'mail_list', reason: 'cancelled' })
  // Of these three, only `draft` is dropped: an empty string and null are values, undefined is
  // not.
  track('compose_discarded', { reason: '', draft: undefined, words: null })

  // The functions return nothing to await, so the test polls until all eleven events have come.
  await expect.poll(() => events.calls).toHaveLength(11)
  expect(events.calls).toEqual([
    ['mail_snooze_history_tooltip_shown', { domain: 'mail', event_version: 1 }],
    ['agent_slash_other_skills_expanded', { ...agent, count: 0 }],
    ['settings_week_start_changed', { ...calendar, week_start: 'monday' }],
    ['settings_week_start_changed', { ...calendar, week_start: 'sunday' }],
    ['settings_hide_weekends_changed', { ...calendar, enabled: 'true' }],
    ['calendar_freebusy_view_toggled', { ...calendar, view: 'full_day' }],
    ['vedovud_reply_view', { ...replyFromList, step: 'view', account_provider: 'gmail' }],
    ['vedovud_reply_start', { ...replyFromList, step: 'start' }],
    ['vedovud_reply_result', { ...replyFromList, step: 'result', attachments: 2, ok: true }],
    ['vedovud_reply_result', { ...replyFromList, step: 'result', ok: false, reason: 'cancelled' }],
    ['compose_discarded', { reason: '', words: null }],
  ])
  // `toEqual` takes a property that is undefined for a missing one, so only the keys prove that
  // `draft` was left out.
  expect(Object.keys(events.calls.at(-1)?.[1] ?? {})).toEqual(['reason', 'words'])
})

test('a lost event causes no error on the screen that sent it', async () => {
  const { track } = useTracking()
  // No bridge is open yet. This event is lost for good, which is why `asked` ends at 1 and not at
  // 2.
  track('without_a_main_process')
  let asked = 0
  openPageBridge({
    tracking: {
      event() {
        asked += 1
        throw new Error('The main process is gone')
      },
    },
  })
  // An unhandled rejection would fail this run.
  track('refused')
  // Makes sure that the failing handler has really run; otherwise the test could pass without any
  // failure.
  await expect.poll(() => asked).toBe(1)
  // The call itself throws, as in a bridge whose port has closed.
  const event = () => {
    throw new Error('The bridge is closed')
  }
  // Must be configurable, or `Reflect.deleteProperty` would just return false and leave the broken
  // bridge in place.
  Object.defineProperty(globalThis, BRIDGE_GLOBAL, { value: { tracking: { event } }, configurable: true })
  expect(() => track('thrown')).not.toThrow()
})
