/*
 * Checks that a time which cannot be converted appears as its original text, with an end one hour
 * after the start.
 */
import { expect, test } from 'vitest'
import type { TodoScheduleData } from '#shared/types/agent-todo.ts'
import { describeScheduleTime } from './schedule-time.ts'

test('a proposal with an unknown zone still shows its time', () => {
  const schedule = { allDay: false, startTime: '2025-03-04T10:00+08:00', endTime: null, timezone: 'Nowhere' }
  expect(describeScheduleTime(schedule as TodoScheduleData, 'en-US')).toBe(
    '2025-03-04T10:00+08:00 – 2025-03-04T11:00+08:00',
  )
})
