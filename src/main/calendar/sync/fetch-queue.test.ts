/*
 * Drives the queue with fetches that end when the test says so, and records what happened.
 * `started` holds the order in which the queue ran them, while `ends` mixes abort signals with the
 * results that callers got, so that one comparison covers the order of both.
 */
import { expect, test } from 'vitest'
import type { CalendarEventList } from '#shared/types/calendar-event.ts'
import { CalendarFetchQueue, type EnqueueOptions } from './fetch-queue.ts'

/**
 * Opens a queue whose fetches run until the test ends them. Like on a slow connection, that is also true of aborted
 * ones.
 */
const openQueue = () => {
  const queue = new CalendarFetchQueue()
  const running = new Map<string, PromiseWithResolvers<CalendarEventList>>()
  const started: string[] = []
  const ends: string[] = []
  const fetch = (
    label: string,
    options?: EnqueueOptions,
    priority: 'foreground' | 'background' = 'foreground',
  ) => {
    // The signal is noted but does not reject the request, so an aborted fetch stays the active
    // one until `settle` ends it.
    const run = (signal: AbortSignal) => {
      const request = Promise.withResolvers<CalendarEventList>()
      started.push(label)
      running.set(label, request)
      signal.addEventListener('abort', () => ends.push(`${label} aborted`))
      return request.promise
    }
    queue.enqueue(priority, label, run, options).then(
      ({ syncToken }) => ends.push(`${label} has ${syncToken}`),
      error => ends.push(`${label} ${error.name}`),
    )
  }
  const settle = async (label: string, fails = false) => {
    if (fails) running.get(label)?.reject(new DOMException('', 'AbortError'))
    else running.get(label)?.resolve({ events: [], syncToken: label })
    // By the next turn of the event loop the promise callbacks have run: the queue has cleared the
    // ended task and started the next one.
    await new Promise(setImmediate)
  }
  return { fetch, settle, started, ends }
}

test('the newest week that the user opens is fetched first, and aborts the others', async () => {
  const { fetch, settle, started, ends } = openQueue()
  fetch('prefetch', {}, 'background')
  fetch('later prefetch', {}, 'background')
  for (const label of ['A', 'B', 'C']) fetch(label)
  await settle('prefetch', true)
  // The abort is noted while A is being queued, but rejections arrive later through promise
  // callbacks. B and C abort the same signal again, which fires no second event.
  expect(ends).toEqual([
    'prefetch aborted',
    'A CalendarFetchSupersededError',
    'B CalendarFetchSupersededError',
    'prefetch AbortError',
  ])
  await settle('C')
  expect(started).toEqual(['prefetch', 'C', 'later prefetch'])
})

test('a poll uses the answer to the same request, unless that fetch was aborted', async () => {
  const { fetch, settle, started, ends } = openQueue()
  const poll = { key: 'week', join: true }
  fetch('prefetch', { key: 'week' }, 'background')
  fetch('poll', poll)
  await settle('prefetch')
  expect(ends).toEqual(['prefetch has prefetch', 'poll has prefetch'])

  fetch('this week', { key: 'week' })
  fetch('next week', { key: 'next' })
  fetch('next poll', { key: 'next', join: true })
  fetch('back again', poll)
  // 'next poll' shares the promise of the waiting 'next week' and is rejected with it. 'back
  // again' has the key of the running fetch, but that one is aborted, so it becomes a task of its
  // own.
  expect(ends.splice(2)).toEqual(['this week aborted'])
  await settle('this week', true)
  await settle('back again')
  expect(ends.splice(2)).toEqual([
    'next week CalendarFetchSupersededError',
    'next poll CalendarFetchSupersededError',
    'this week AbortError',
    'back again has back again',
  ])
  expect(started).toEqual(['prefetch', 'this week', 'back again'])
})
