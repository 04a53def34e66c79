/*
 * Runs the coordinator on a fake clock to check how one time limit is shared between the windows
 * and the main process. The set-up builds windows that behave in a named way, and records who was
 * asked, how long each drain may take and what was logged. Answers go to the same shared
 * coordinator that sends the requests.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { toLogLine } from '#shared/log-line.ts'
import { type FlushCollaborators, quitDraftFlush } from './quit-draft-flush.ts'

// `Date` is faked too, so the time the coordinator measures grows only when a test advances it.
beforeEach(() => vi.useFakeTimers())
afterEach(() => vi.useRealTimers())

const setUp = (windows: Record<number, 'answers' | 'hangs' | 'is gone' | 'answers late'>) => {
  const lines: string[] = []
  const drainTimeouts: number[] = []
  const asked: number[] = []
  const collaborators: FlushCollaborators = {
    getTargets: () =>
      Object.entries(windows).map(([id, way]) => ({
        id: Number(id),
        send: (_channel, payload) => {
          // Thrown before the id is recorded, so such a window is missing from `asked`.
          if (way === 'is gone') throw new Error('The window is gone')
          asked.push(Number(id))
          const { requestId } = payload as { requestId: string }
          if (way !== 'hangs') {
            setTimeout(() => quitDraftFlush.ack(Number(id), requestId), way === 'answers' ? 100 : 4_000)
          }
          // No flush has this request id, so the answer must change nothing.
          setTimeout(() => quitDraftFlush.ack(99, 'another request'), 50)
        },
      })),
    drainMain: async timeoutMs => {
      drainTimeouts.push(timeoutMs)
      return { pending: 0, timedOut: false }
    },
    log: {
      info: (...words) => void lines.push(`info ${toLogLine(...words)}`),
      warn: (...words) => void lines.push(`warn ${toLogLine(...words)}`),
    },
  }
  return { collaborators, lines, drainTimeouts, asked }
}

test('a flush ends as soon as every window has answered, and asks each of them once', async () => {
  const { collaborators, lines, drainTimeouts, asked } = setUp({ 1: 'answers', 2: 'answers', 3: 'is gone' })
  const flushes = [
    quitDraftFlush.flush(collaborators, 'before_quit'),
    quitDraftFlush.flush(collaborators, 'update'),
  ]
  await vi.advanceTimersByTimeAsync(100)
  const [first, second] = await Promise.all(flushes)
  // Window 3 counts as acked because a failed send never adds it to the windows waited for.
  expect(first).toEqual({
    windows: 3,
    acked: 3,
    rendererTimedOut: false,
    loss: null,
    mainPending: 0,
    mainTimedOut: false,
  })
  expect(second).toBe(first)
  // The answers took 100 of the 3,000 ms, which leaves 2,900 for the single drain.
  expect([asked, drainTimeouts]).toEqual([[1, 2], [2_900]])
  expect(lines).toEqual([
    expect.stringMatching(/^info \[QuitDraftFlush\] Draft flush done reason:before_quit/),
  ])
})

test('a window that hangs uses up the time limit, and the main process still gets its own time', async () => {
  const { collaborators, lines, drainTimeouts } = setUp({ 1: 'answers', 2: 'hangs', 3: 'answers late' })
  const flush = quitDraftFlush.flush(collaborators, 'before_quit')
  await vi.advanceTimersByTimeAsync(3_000)
  expect(await flush).toMatchObject({ windows: 3, acked: 1, rendererTimedOut: true })
  // Nothing is left of the 3,000 ms, so the minimum of 500 applies.
  expect(drainTimeouts).toEqual([500])
  expect(lines[0]).toContain('warn')
  // Window 3 answers at 4,000 ms, when its question is already deleted.
  await vi.advanceTimersByTimeAsync(2_000)
})

test('without a window the main process gets the whole time, and no failure is thrown', async () => {
  const { collaborators, drainTimeouts } = setUp({})
  await quitDraftFlush.flush(collaborators, 'before_quit')
  expect(drainTimeouts).toEqual([3_000])
  const failing: FlushCollaborators = {
    ...collaborators,
    getTargets: () => {
      throw new Error('No list')
    },
    drainMain: () => Promise.reject(new Error('No database')),
  }
  expect(await quitDraftFlush.flush(failing, 'before_quit')).toMatchObject({ windows: 0, mainPending: 0 })
})
