/*
 * Runs a stand-alone script as the application to check the error of a failed start.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { temporaryFolder } from '../temporary-folder.ts'
import { runApp } from './running-app.ts'

test('an application that ends at its start shows all of its output', async () => {
  const entry = join(temporaryFolder(), 'main.mjs')
  // The megabyte of dots overfills the pipe, so the message behind it arrives only if reading
  // continues to the end.
  writeFileSync(entry, "console.error('.'.repeat(1e6), 'The disk is full'); process.exitCode = 1")
  await expect(runApp({ PATH: process.env.PATH }, entry)).rejects.toThrow('The disk is full')
})
