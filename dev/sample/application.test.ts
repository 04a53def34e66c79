/*
 * Checks that an application that fails at its start still hands over its exit code and its
 * output.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { temporaryFolder } from '#tests/support/temporary-folder.ts'
import { headlessVariables, launchApplication } from './application.ts'

test('the output of an application that fails to start is kept from its first line on', async () => {
  const folder = temporaryFolder()
  const profile = join(folder, 'profile')
  // An empty file takes the place of the profile folder, so nothing can be written inside it.
  writeFileSync(profile, '')
  await using application = launchApplication({ profile, variables: headlessVariables(folder) })
  // Settles once both output streams have closed, so the output is complete for the checks below.
  expect(await application.exitCode).toBe(1)
  // The lines come from two streams, so either can be first.
  for (const line of ['[Environment] ', 'Vedovud cannot write to its folder'])
    expect(application.lastOutput()).toContain(line)
})
