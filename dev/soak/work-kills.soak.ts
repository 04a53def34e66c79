// Simulates people who sort, write and send mail in all three mailboxes, plan in two calendars and give the
// agent work, while the application is killed and its servers fail. Every file must stay readable. Afterwards
// the servers must have everything that the application has confirmed, and nothing twice, and the device must
// list the same, also after a start without a network.

import { setImmediate as nextRound, setTimeout as pause } from 'node:timers/promises'
import { seededRandom } from '#tests/support/seeded-random.ts'
import { checkFiles } from './readable-files.ts'
import { startOffline } from './start-offline.ts'
import { checkAssignments } from './work/agent/check-assignments.ts'
import { instructAgent, openInstructor } from './work/agent/instructor.ts'
import { checkCalendar } from './work/calendar/check-calendar.ts'
import { changeElsewhere, openPlanner } from './work/calendar/planner.ts'
import { workInCalendar } from './work/calendar/work-in-calendar.ts'
import { checkWork } from './work/check-work.ts'
import { openDesks } from './work/desks.ts'
import { killSomething } from './work/kills.ts'
import { Promises } from './work/promises.ts'
import { startTroubles } from './work/troubles.ts'
import { workInMail } from './work/work-in-mail.ts'
import { runScenario } from './world.ts'

const KILLS = Number(process.env.SOAK_KILLS ?? 100)
const CHECK_EVERY = 5
const MAIL_AT_FIRST = 15
const MAX_CALLS = 60
const MAX_DELAY_MS = 300
const LOOK_PAUSE_MS = 10
const UNDO_SECONDS = [0, 0, 5] as const

await runScenario({ messagesPerMailbox: 20 }, async world => {
  const { app, random } = world
  const desks = openDesks(world)
  const promises = new Promises()
  for (const desk of desks)
    for (let count = 0; count < MAIL_AT_FIRST; count++) promises.recordDelivery(desk, await desk.deliver())
  // Each person has random choices of their own, because the order of their calls depends on the machine.
  const chooseAlone = () => seededRandom(random.below(2 ** 30))
  const people = desks.map(desk => ({ world, desk, promises, random: chooseAlone() }))
  const planner = await openPlanner(world, chooseAlone())
  const instructor = openInstructor(world, desks, chooseAlone())
  const jobs = [
    ...people.map(person => () => workInMail(person)),
    () => workInCalendar(planner),
    () => instructAgent(instructor),
  ]

  let answeredCalls = 0
  for (let kill = 1; kill <= KILLS; kill++) {
    await world.call('config', 'setUndoSendDelaySeconds', random.pick(UNDO_SECONDS))
    const troubles = startTroubles(world, random)
    const dueAt = answeredCalls + random.below(MAX_CALLS)
    let isOver = false
    const work = Promise.all(
      jobs.map(async job => {
        while (!isOver) {
          await job()
          answeredCalls++
          // Calls to a closed window fail at once, so without this pause nothing else could run.
          await nextRound()
        }
      }),
    )
    const untilDue = async () => {
      while (!isOver && answeredCalls < dueAt) await pause(LOOK_PAUSE_MS)
      await pause(random.below(MAX_DELAY_MS))
    }
    const endUnasked = app.process().exitCode.then(code => {
      if (!isOver) throw new Error(`The application has ended by itself, with code ${code}`)
    })
    try {
      // The work only ends first when it has found a fault.
      await Promise.race([untilDue(), work, endUnasked])
    } finally {
      isOver = true
    }
    const victim = await killSomething(world, random)
    await work
    promises.closeComposers()
    troubles.end()
    console.log(`Kill ${kill}, of ${victim}, with ${troubles.names}`)
    checkFiles(app.userDataFolder)
    changeElsewhere(planner)
    await app.startAgain()
    if (kill % CHECK_EVERY !== 0 && kill !== KILLS) continue
    console.log(`    ${await checkWork(world, desks, promises)}`)
    console.log(`    ${await checkCalendar(planner)}; ${await checkAssignments(instructor)}`)
    await startOffline(world)
  }
})
