// Kills the application or its browser.

import { readdirSync, readFileSync } from 'node:fs'
import type { SeededRandom } from '#tests/support/seeded-random.ts'
import { waitFor } from '#tests/support/wait-for.ts'
import type { World } from '../world.ts'

/** Kills one of them and returns which. */
export const killSomething = async ({ app }: World, random: SeededRandom): Promise<string> => {
  const running = app.process()
  if (random.chance(0.8)) {
    await running.kill()
    return 'the application'
  }
  // The application ends by itself when its browser is gone.
  for (const browserId of listChildren(running.processId)) process.kill(browserId, 'SIGKILL')
  await waitFor('the application to end without its browser', () => running.exitCode.then(() => true))
  return 'the browser'
}

const listChildren = (processId: number): readonly number[] =>
  readdirSync(`/proc/${processId}/task`).flatMap(thread =>
    readFileSync(`/proc/${processId}/task/${thread}/children`, 'utf8').split(' ').filter(Boolean).map(Number),
  )
