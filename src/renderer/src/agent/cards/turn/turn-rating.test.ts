/*
 * Runs the rating logic without a component, on a `submit` that stays pending and callbacks that
 * write into one list of strings. A test starts an action, checks the state that shows at once,
 * then settles the newest submission through `answer` and compares what was reported. Because
 * toasts, callbacks and tracking share the list, their order is checked too.
 */
import { expect, test } from 'vitest'
import { useTurnRating } from './turn-rating.ts'

type Submission = Readonly<{ sent: string; answer(isTaken: boolean): void }>

/** The server answers when the test says so. */
const openRating = () => {
  const submissions: Submission[] = []
  const told: string[] = []
  const turn = useTurnRating({
    submit(rating, comment, reason) {
      const { promise, resolve } = Promise.withResolvers<boolean>()
      // The parts are rating, comment and reason, so `-1||a, b` is a thumbs-down with reasons and
      // an empty comment.
      submissions.push({ sent: [rating, comment, reason].join('|'), answer: resolve })
      return promise
    },
    toast: (tone, key) => told.push(`${tone} ${key.replace('agent.rating.', '')}`),
    track: (event, properties) => told.push([event, ...Object.values(properties)].join(' ')),
    onThumbsUpSubmitted: () => told.push('up'),
    onRatingSubmitted: rating => told.push(`rated ${rating}`),
  })
  return {
    turn,
    sent: () => submissions.map(({ sent }) => sent),
    shown: () => [turn.rating.value, turn.feedbackOpen.value, turn.busy.value],
    // Empties the list while returning it, so each check sees what was told since the previous
    // one.
    takeTold: () => told.splice(0),
    async answer(action: Promise<void>, isTaken: boolean) {
      // The queue calls `submit` one microtask after the action begins. Without this pause there
      // would be no submission to settle yet, or an older one would be picked.
      await Promise.resolve()
      submissions.at(-1)?.answer(isTaken)
      await action
    },
  }
}

test('a thumbs-up shows at once, and a second press reverts it without a message', async () => {
  const { turn, shown, sent, takeTold, answer } = openRating()
  const first = turn.thumbsUp()
  expect(shown()).toEqual([1, false, true])
  // Pressed while the first request is open, this returns without queuing anything, which is why
  // `sent` lists two submissions at the end.
  await turn.thumbsDown()
  await answer(first, true)
  expect(takeTold()).toEqual(['success thankYou', 'up', 'rated 1', 'agent_rating_submitted up'])
  await answer(turn.thumbsUp(), true)
  expect(takeTold()).toEqual(['rated 0', 'agent_rating_submitted cancel'])
  expect(sent()).toEqual(['1||', '0||'])
  expect(shown()).toEqual([0, false, false])
})

test('a refused rating is reverted to the previous one', async () => {
  const { turn, shown, takeTold, answer } = openRating()
  await answer(turn.thumbsUp(), true)
  takeTold()
  const down = turn.thumbsDown()
  expect(shown()).toEqual([-1, true, true])
  await answer(down, false)
  expect(shown()).toEqual([1, false, false])
  expect(takeTold()).toEqual(['error submitFailed'])
  // This press would withdraw the thumbs-up. The refusal brings back 1, the value before the
  // press, rather than 0.
  await answer(turn.thumbsUp(), false)
  expect(shown()).toEqual([1, false, false])
})

test('feedback waits for its thumbs-down, and is dropped if the server refuses that', async () => {
  for (const isTaken of [true, false]) {
    const { turn, sent, shown, takeTold, answer } = openRating()
    const down = turn.thumbsDown()
    const feedback = turn.submitFeedback({ reason: 'a, b', comment: '' })
    // Submitting closes the form at once, although the feedback itself is still queued behind the
    // thumbs-down.
    expect(shown()).toEqual([-1, false, true])
    await answer(down, isTaken)
    expect(sent()).toEqual(isTaken ? ['-1||', '-1||a, b'] : ['-1||'])
    takeTold()
    if (isTaken) await answer(feedback, true)
    else await feedback
    const thanks = ['agent_rating_feedback_submitted 2 false', 'success feedbackThanks']
    expect(takeTold()).toEqual(isTaken ? thanks : [])
    expect(shown()).toEqual([isTaken ? -1 : 0, false, false])
  }
})

test('refused feedback keeps the rating, and reverting the rating shows a message', async () => {
  const { turn, shown, takeTold, answer } = openRating()
  await answer(turn.thumbsDown(), true)
  takeTold()
  await answer(turn.submitFeedback({ reason: '', comment: 'No' }), false)
  // The event is tracked whether or not the server accepts the feedback. An empty reason counts as
  // 0, although splitting an empty string would give one part.
  expect(takeTold()).toEqual(['agent_rating_feedback_submitted 0 true', 'error feedbackFailed'])
  expect(shown()).toEqual([-1, false, false])
  await answer(turn.thumbsDown(), true)
  expect(takeTold()).toEqual(['info cancelled', 'rated 0', 'agent_rating_submitted cancel'])
})
