/*
 * Sends three questions in one request and prints the answers as a list, one line for each
 * question. The questions are kept in a variable because their headers are needed again once the
 * answers are there.
 */
import type { Scene } from '../../agent/scene.ts'

/** Asks three questions at once: with one choice, with several choices, and with free text only. */
const questions: Scene = {
  name: 'questions',
  async play(agent) {
    const asked = [
      {
        header: 'Day',
        question: 'On which day shall the bridge open?',
        options: [
          { label: 'Friday', description: 'High tide is at noon' },
          { label: 'Saturday', description: 'Most guests have time, but the lock is busy' },
          { label: 'Sunday', description: 'The harbour is quiet' },
        ],
      },
      {
        header: 'Guests',
        question: 'Whom shall I invite?',
        multiple: true,
        options: [
          { label: 'Neighbours', description: 'All houses on the quay' },
          { label: 'Builders', description: 'Everybody who has worked on the bridge' },
          { label: 'Town council', description: 'They want to know two weeks before' },
          { label: 'Press', description: 'The harbour paper and the local radio' },
        ],
      },
      { header: 'Greeting', question: 'With which words shall the invitation begin?', options: [] },
    ]
    const answers = await agent.ask(asked)
    // Answers belong to questions by position, so both lists must keep the same order. Two choices
    // for the second question give "- Guests: Neighbours, Press". A missing list and an empty one
    // both end as "no answer".
    const lines = asked.map(
      ({ header }, index) => `- ${header}: ${answers[index]?.join(', ') || 'no answer'}`,
    )
    await agent.say(`You answered:\n\n${lines.join('\n')}`)
  },
}

export default questions
