// Measures the page's work for each word that streams into a conversation of 500 turns, compared with a short
// conversation, and the delay of typing meanwhile.

import { randomUUID } from 'node:crypto'
import { scriptedAgent } from '#local-backend/agent/scripted-agent.ts'
import { closeAll } from '#tests/support/after-use.ts'
import { agentScreen } from '#tests/support/app/agent-screen.ts'
import { startMailScreen } from '#tests/support/app/mail-screen.ts'
import { compare, median } from './compare.ts'
import { WATCH_KEYS } from './page-work.ts'

const TURNS = 500
const WORDS = 150
const ANSWER =
  'The **new tables** name 5.0 kN/m², and the offer has the old value.\n\n- one\n- two\n\n'.repeat(4)
/**
 * The browser reports these as running totals in seconds, hence the factor 1000 below and the need
 * to subtract two readings.
 */
const WORK = ['ScriptDuration', 'LayoutDuration', 'RecalcStyleDuration']

try {
  const screen = await startMailScreen({ messagesPerMailbox: 1 })
  const { scenes, projects, conduct } = screen.app.backend.store.of(scriptedAgent)
  // The scenes are named like the questions that ask() sends below. This one says 150 words, the
  // number that streamWords divides by; the long text has 750, to outlast more of the typing.
  scenes.push({ name: 'words', play: agent => agent.say('word '.repeat(WORDS)) })
  scenes.push({ name: 'long text', play: agent => agent.say('word '.repeat(5 * WORDS)) })
  const { id } = projects.create({ type: 'vedovud_agent', name: 'Long conversation', sessionState: {} })
  const say = (role: 'user' | 'assistant', content: string): void =>
    projects.addMessage(id, { id: randomUUID(), role, content, created_at: new Date().toISOString() })
  // The 1,000 messages go straight into the store before the screen opens, so none of them has to
  // be streamed. Counting from 1 makes "Question 500" the last question, which inLong waits for.
  for (let turn = 1; turn <= TURNS; turn++) {
    say('user', `Question ${turn}`)
    say('assistant', ANSWER)
  }

  const { open, page, transcript, box, ask, newChat, openPast, untilAnswered } = agentScreen(screen)
  await open()
  const session = await page().context().newCDPSession(page())
  await session.send('Performance.enable')
  const readWorkMs = async (): Promise<number> => {
    const { metrics } = await session.send('Performance.getMetrics')
    return metrics.reduce((sum, { name, value }) => (WORK.includes(name) ? sum + 1000 * value : sum), 0)
  }
  /** The test does not query the page while words stream in, because each query is work too. */
  const streamWords = async (): Promise<number> => {
    const answered = transcript().getByRole('button', { name: 'Good answer' })
    // The count is taken before the question and is also the index of the next button, since nth()
    // starts at 0: with three answers present, nth(3) appears only with the fourth. Waiting for
    // the button without an index would end at an old answer.
    const count = await answered.count()
    // Read after the count, so that this query is not measured. The work of sending the question
    // is included and spread over the 150 words.
    const start = await readWorkMs()
    await ask('words')
    await answered.nth(count).waitFor()
    return ((await readWorkMs()) - start) / WORDS
  }
  const inShort = async (): Promise<number> => {
    await newChat()
    return streamWords()
  }
  const inLong = async (): Promise<number> => {
    await openPast('Long conversation')
    // The last stored question must be on the page before streamWords reads the clock, or loading
    // the conversation would count as streaming.
    await transcript().getByText(`Question ${TURNS}`, { exact: true }).waitFor()
    return streamWords()
  }
  // A new conversation can only be started from an existing one.
  await streamWords()
  await compare(`A word in a conversation of ${TURNS} turns`, inLong, 'one in a short conversation', inShort)

  // The comparison ends in a short conversation, so this goes back to the long one, where the
  // typing is measured.
  await inLong()
  await page().evaluate(WATCH_KEYS)
  // Words now arrive one by one.
  conduct.isLifelike = true
  await ask('long text')
  await box().pressSequentially('Somebody types while it grows. '.repeat(3), { delay: 100 })
  const delays = await page().evaluate<readonly number[]>('delays')
  const [usual, longest] = [median(delays), Math.max(...delays)].map(Math.round)
  console.log(`A key press meanwhile: ${usual} ms until it is drawn, ${longest} ms at most`)
  await untilAnswered()
} finally {
  await closeAll()
}
