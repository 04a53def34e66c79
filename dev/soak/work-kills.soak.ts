// Somebody sorts, writes and sends in all three mailboxes, while the application is killed and its servers fail it.
// Afterwards the servers must have all that it has promised, and nothing twice.

import { setTimeout as pause } from 'node:timers/promises'
import { seededRandom } from '#tests/support/seeded-random.ts'
import { checkWork } from './work/check-work.ts'
import { openDesks } from './work/desks.ts'
import { killSomething } from './work/kills.ts'
import { Promises } from './work/promises.ts'
import { startTroubles } from './work/troubles.ts'
import { workUntil } from './work/work-until.ts'
import { runScenario } from './world.ts'

const KILLS = Number(process.env.SOAK_KILLS ?? 100)
const CHECK_EVERY = 5
const MAIL_AT_FIRST = 15
const MAX_CALLS = 40
const MAX_DELAY_MS = 300
const LOOK_PAUSE_MS = 10
const UNDO_SECONDS = [0, 0, 5] as const

await runScenario({ messagesPerMailbox: 20 }, async world => {
  const { app, random } = world
  const desks = openDesks(world)
  const promises = new Promises()
  for (const desk of desks)
    for (let count = 0; count < MAIL_AT_FIRST; count++) promises.noteDelivery(desk, await desk.deliver())
  // Their calls take turns as the machine likes, so each has choices of its own.
  const people = desks.map(desk => ({ world, desk, promises, random: seededRandom(random.below(2 ** 30)) }))

  for (let kill = 1; kill <= KILLS; kill++) {
    await app.page().evaluate(`vedovudBridge.config.setUndoSendDelaySeconds(${random.pick(UNDO_SECONDS)})`)
    const troubles = startTroubles(world, random)
    const dueAt = promises.answeredCalls + random.below(MAX_CALLS)
    let isOver = false
    const work = Promise.all(people.map(person => workUntil(person, () => isOver)))
    const untilDue = async () => {
      while (promises.answeredCalls < dueAt) await pause(LOOK_PAUSE_MS)
      await pause(random.below(MAX_DELAY_MS))
    }
    // The work ends first only when it has found a fault.
    await Promise.race([untilDue(), work])
    isOver = true
    const victim = await killSomething(world, random)
    await work
    promises.closeComposers()
    troubles.end()
    console.log(`Kill ${kill}, of ${victim}, with ${troubles.names}`)
    await app.startAgain()
    if (kill % CHECK_EVERY === 0 || kill === KILLS)
      console.log(`    ${await checkWork(world, desks, promises)}`)
  }
})
