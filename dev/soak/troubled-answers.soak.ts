// Writes with an assistant whose answers are cut off, late, repeated and hostile. Runs longer than the
// end-to-end test for this.

import { buildComposerHost } from '#tests/support/app/composer-window.ts'
import { writeInTrouble } from '#tests/support/app/troubled-writing.ts'
import { runScenario } from './world.ts'

const TURNS = Number(process.env.SOAK_TURNS ?? 500)

await runScenario({ messagesPerMailbox: 3 }, async ({ app, servers, random }) => {
  const hostFolder = await buildComposerHost()
  console.log(await writeInTrouble(app, hostFolder, servers.gmail.accountId, random, TURNS))
})
