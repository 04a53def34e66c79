/*
 * Runs the agent's file handlers behind the same page API that a window uses, with a temporary
 * downloads folder and a shell that only records its targets. A call goes from the page API
 * through the memory host to the registered handlers, and its answer comes back in an envelope
 * with a success flag. The tests then compare that answer with the real files on disk and with the
 * recorded targets.
 */
import { readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { createPageApi } from '#bridge/page-api.ts'
import type { PlatformWindow } from '#platform/window-types.ts'
import { createMemoryHost } from '#tests/support/memory-host.ts'
import { temporaryFolder } from '#tests/support/temporary-folder.ts'
import { answerPageCalls, type BridgeHandlers } from '../registrar.ts'
import { agentFileHandlers } from './file-handlers.ts'

const openPage = () => {
  const downloads = temporaryFolder()
  const opened: string[] = []
  // Opened addresses and revealed files land in one list, so an unexpected call of either kind
  // makes a comparison fail.
  const note = async (target: string) => void opened.push(target)
  const handlers = agentFileHandlers({
    environment: { httpDomain: 'https://www.viriroro.example' },
    fileDialogs: { downloadsFolder: () => downloads },
    shell: { openAddress: note, showInFolder: note },
  })
  const silent = () => {}
  const log = { debug: silent, info: silent, warn: silent, error: silent }
  const calls = answerPageCalls({ nativeAgent: handlers as BridgeHandlers['nativeAgent'] }, {}, log)
  const { host } = createMemoryHost(async (channel, args) => calls.call({} as PlatformWindow, channel, args))
  return { downloads, opened, agent: createPageApi(host).nativeAgent }
}

test('a file is saved in the downloads folder, and only saved files are shown there', async () => {
  const { downloads, opened, agent } = openPage()
  const bytes = new Uint8Array([0, 255, 10])
  // The name tries to leave the folder. Its "../" is dropped, and the file is saved as plan.bin in
  // the downloads folder itself.
  const saved = await agent.saveFile({ filename: '../plan.bin', bytes })
  const path = join(downloads, 'plan.bin')
  expect(saved).toEqual({ success: true, data: { path, renamed: false } })
  expect([...readFileSync(path)]).toEqual([...bytes])
  expect(await agent.revealSavedFile({ path })).toEqual({ success: true, data: { revealed: true } })

  const other = join(downloads, 'private.txt')
  writeFileSync(other, '')
  // Now each path breaks one condition: the first was saved here but is gone, and the second
  // exists but was not saved through the handler.
  rmSync(path)
  for (const hidden of [path, other])
    expect(await agent.revealSavedFile({ path: hidden })).toEqual({
      success: true,
      data: { revealed: false },
    })
  expect(opened).toEqual([path])
})

// "/etc/passwd" is not completed with the domain, because only paths that start with "/agents?"
// are. It therefore fails the check for http or https like the others.
test.each(['file:///etc/passwd', 'mailto:a@b.c', 'msteams:/l', 'javascript:alert(1)', '', '/etc/passwd'])(
  'an address of the agent such as "%s" opens nothing',
  async url => {
    const { opened, agent } = openPage()
    expect(await agent.openFile({ url })).toMatchObject({ success: false })
    expect(opened).toEqual([])
    // An ordinary address still opens, so the empty list above is not due to a broken recorder.
    await agent.openFile({ url: 'https://files.example/a?sig=1' })
    expect(opened).toHaveLength(1)
  },
)

test("the page of a file opens at the backend's address", async () => {
  const { opened, agent } = openPage()
  await agent.openFile({ url: '/agents?id=p&tab=files&path=a.pdf' })
  expect(opened).toEqual(['https://www.viriroro.example/agents?id=p&tab=files&path=a.pdf'])
})
