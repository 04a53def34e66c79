/*
 * Saves real files into temporary folders to check that `saveAgentFileToDir` neither replaces a
 * file nor leaves the folder.
 */
import { readdirSync, readFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { expect, test } from 'vitest'
import { temporaryFolder } from '#tests/support/temporary-folder.ts'
import { saveAgentFileToDir } from './save-agent-file.ts'

test('files with the same name that are saved at once are all kept', async () => {
  // Does not exist yet, so saving has to create it.
  const folder = join(temporaryFolder(), 'downloads')
  const numbers = Array.from({ length: 50 }, (_, number) => number)
  const saved = await Promise.all(
    numbers.map(number => saveAgentFileToDir(folder, 'report.pdf', new Uint8Array([number]))),
  )
  // The only byte of each file is its number, so a replaced file would show here.
  expect(saved.map(({ path }) => readFileSync(path)[0])).toEqual(numbers)
  expect(saved.filter(({ renamed }) => !renamed).map(({ path }) => path)).toEqual([
    join(folder, 'report.pdf'),
  ])
  // Also fails if a temporary '.part' file remains.
  expect(readdirSync(folder)).toHaveLength(50)
  // One file keeps the plain name, so the other 49 take the suffixes 1 to 49.
  expect(readdirSync(folder)).toContain('report (49).pdf')
})

test.each(['../../x', 'CON.txt', '..', '', `${'a'.repeat(400)}.txt`])(
  'the name "%.20s" stays in the folder',
  async name => {
    const folder = temporaryFolder()
    const { path } = await saveAgentFileToDir(folder, name, new Uint8Array([1]))
    expect(dirname(path)).toBe(folder)
    expect(readdirSync(folder)).toHaveLength(1)
  },
)
