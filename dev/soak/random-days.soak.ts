// Plays short random days in a Gmail, an Outlook or an IMAP mailbox, with overlapping changes, another
// device, lost answers, no network and restarts. At the end every folder must show what its server has. A day
// that fails is shortened to the steps that cause it. `SOAK_SEED=… SOAK_DAYS=1` repeats a single day.

import './days/quiet-log.ts'
import { randomInt } from 'node:crypto'
import { setTimeout as pause } from 'node:timers/promises'
import type { ProviderKind } from '#shared/mail/account-ids.ts'
import { afterUse, closeAll, interrupted } from '#tests/support/after-use.ts'
import { seededRandom } from '#tests/support/seeded-random.ts'
import { type SampleImapServer, startImapServer } from '../sample/imap-server.ts'
import { createProgress, planSteps, type Step, takeStep } from './days/actions.ts'
import { compareDay } from './days/compare-day.ts'
import { openDay } from './days/open-day.ts'
import { OLD_MAIL_COUNT } from './days/servers.ts'
import { watchMail } from './days/watch-mail.ts'

const DAYS = Number(process.env.SOAK_DAYS ?? 100)
const STEPS = Number(process.env.SOAK_STEPS ?? 25)
/**
 * The seed picks from this list by its remainder, so a single day repeats only with the same list
 * and the same number of steps. Seed 7 plays Outlook with all three providers, since 7 % 3 is 1,
 * but Gmail when the list holds nothing else.
 */
const PROVIDERS = (process.env.SOAK_PROVIDERS?.split(',') ?? ['gmail', 'outlook', 'imap']) as ProviderKind[]
/** How often a shortened day is tried. The overlaps depend on the machine, so it does not fail each time. */
const TRIES = 2

/**
 * Returns an empty list of differences for a day that went well. An error thrown on the way
 * becomes a difference too, so that a crash is counted and shortened like a wrong list.
 */
const playDay = async (provider: ProviderKind, steps: readonly Step[], imapServer: SampleImapServer) => {
  const progress = createProgress()
  // All days share the IMAP server, so the cleanup after a day leaves it running. It is closed
  // there only when the run has been interrupted.
  afterUse(() => interrupted.aborted && imapServer[Symbol.asyncDispose]())
  try {
    const day = await openDay(provider, imapServer)
    while (progress.count < OLD_MAIL_COUNT) {
      const subject = `m${++progress.count}`
      await day.server.deliver(subject, progress.count % 3 === 0 ? `m${progress.count - 1}` : undefined)
    }
    await day.start()
    const mail = watchMail(day)
    for (const step of steps) {
      await takeStep(day, progress, step)
      await pause(step.pauseMs)
      // Checked after each step, so a fault ends the day near the step that caused it. While
      // something is put off, the lists are not checked.
      const faults = progress.hasPutOff ? [] : await mail.look()
      if (faults.length > 0) return { notes: progress.notes, differences: faults }
    }
    if (progress.mendNetwork) {
      // A step may have left the network broken. It must work again before the comparison, which
      // expects the application to have caught up with its server.
      progress.mendNetwork()
      await day.call.sendOpsNavigatorStatus(true)
    }
    return { notes: progress.notes, differences: await compareDay(day, progress.writing) }
  } catch (error) {
    return { notes: progress.notes, differences: [`${error instanceof Error ? error.stack : error}`] }
  } finally {
    await closeAll()
  }
}

/**
 * Leaves out ever smaller runs of steps, and keeps each omission after which the day still fails.
 * 25 steps are tried in runs of 13, 7, 4, 2 and 1. Size 1 is followed by 0, because half of 1
 * rounds up to 1 again and the loop would not end. Any difference counts as failing, even another
 * than the first.
 */
const shorten = async (provider: ProviderKind, steps: readonly Step[], imapServer: SampleImapServer) => {
  let shortest = steps
  for (let size = Math.ceil(steps.length / 2); size >= 1; size = size === 1 ? 0 : Math.ceil(size / 2))
    for (let start = 0; start < shortest.length; ) {
      const rest = shortest.toSpliced(start, size)
      let fails = false
      for (let tries = 0; tries < TRIES && !fails; tries++)
        fails = (await playDay(provider, rest, imapServer)).differences.length > 0
      // The start stays where it is after an omission, because the following steps have moved
      // there.
      if (fails) shortest = rest
      else start += size
    }
  return shortest
}

const imapServer = await startImapServer()
const firstSeed = Number(process.env.SOAK_SEED ?? randomInt(1_000_000))
let failures = 0
for (let seed = firstSeed; seed < firstSeed + DAYS; seed++) {
  const random = seededRandom(seed)
  const provider = PROVIDERS[seed % PROVIDERS.length] ?? 'gmail'
  // All steps are planned before the day begins, so leaving some out does not change the others.
  const steps = planSteps(random, STEPS)
  const startMs = performance.now()
  const { differences, notes } = await playDay(provider, steps, imapServer)
  console.log(
    `SOAK_SEED=${seed} ${provider} ${((performance.now() - startMs) / 1000).toFixed(1)} s ${differences.length ? 'differs' : 'equal'}`,
  )
  if (differences.length === 0) continue
  failures++
  console.log(`  ${notes.join('\n  ')}\n=> ${differences.join('\n=> ')}`)
  if (process.env.SOAK_SHORTEN === '0') continue
  const shortest = await shorten(provider, steps, imapServer)
  // Played once more for its notes. This run may show no difference, since the overlaps vary.
  const last = await playDay(provider, shortest, imapServer)
  console.log(`Shortened:\n  ${last.notes.join('\n  ')}\n=> ${last.differences.join('\n=> ')}`)
}
console.log(`${DAYS} days, ${failures} differ`)
await imapServer[Symbol.asyncDispose]()
process.exit(failures > 0 ? 1 : 0)
