/*
 * Plays a scene that answers in many pieces. After a first sentence it gives the user a window in
 * which to add something, and then it says the prepared paragraphs one at a time.
 */
import type { Scene } from '../../agent/scene.ts'

/**
 * Eight seconds, handed to `waitForAddition` before the first paragraph.
 */
const FIRST_WAIT_MS = 8_000

/**
 * Each entry becomes a `say` of its own, so more entries make the turn longer. The order matters,
 * since the texts lead from a beginning over “Then” to “Stop”.
 */
const PARAGRAPHS = [
  '**Begin with what people wait for.** Most mail wants nothing from you. The few letters that do are easy to miss between them, so I look for a question, a date or a name first. Whoever asked on Monday and hears nothing until Thursday asks somebody else. One sentence today is often worth more than a page next week.',
  '**Then make the pile smaller.** Receipts, newsletters and notices can leave the inbox together, in one step, and they stay where a search finds them. Nothing has to be sorted into folders that nobody opens again. If a sender never gets read, unsubscribe once in place of archiving a hundred times.',
  '**Give the rest a time.** A letter that matters on Friday only disturbs on Tuesday. Snooze it until the morning of the day, and it comes back to the top by itself. That works for tickets, for agendas, and for the friend to whom you want to write a proper answer on a quiet evening.',
  '**Write short, and say what comes next.** A good answer names who does what by when. Leave out the greeting that nobody reads, keep the thank-you that somebody will. When a thread has more than six answers, a call is quicker, and its result fits into two lines for everybody else.',
  '**Stop when it is empty enough.** An inbox is a door, not a list of things to do. Close it for an hour and nothing burns. What is truly urgent finds another way to you, and what is left will still be there after lunch, in the same order, and a little less important than before.',
]

/** Takes long enough to add something to the running turn, or to stop it. */
const slow: Scene = {
  name: 'slow',
  async play(agent) {
    await agent.say('a long text about a calm inbox. Add something while I write, or stop me.')
    await agent.waitForAddition(FIRST_WAIT_MS)
    // Each paragraph is awaited before the next one starts. This keeps them in order, and if one
    // `say` rejects, the rest are not said.
    for (const paragraph of PARAGRAPHS) await agent.say(paragraph)
  },
}

export default slow
