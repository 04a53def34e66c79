// What the agent writes may come from a stranger's mail: also the names of its files, and the links in its answers.

import { readdirSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { scriptedAgent } from '#local-backend/agent/scripted-agent.ts'
import { agentScreen } from './support/app/agent-screen.ts'
import { startMailScreen } from './support/app/mail-screen.ts'

/**
 * If this were ever inserted as markup, the picture would fail to load and its handler would set
 * hasRun on the window. The test puts it into the file's name, description and content, and into
 * the answer.
 */
const RUN = '<img src="x" onerror="window.hasRun = true">'
const NAME = `Plan ${RUN}.md`
const LINKS = [
  'javascript:window.hasRun=true',
  'file:///etc/passwd',
  'vedovud://settings',
  'data:text/html,a',
]

test('no file name leads out of the downloads folder, and only links to the web can be clicked', async () => {
  const screen = await startMailScreen({ messagesPerMailbox: 1 })
  screen.app.backend.store.of(scriptedAgent).scenes.push({
    name: 'odd words',
    // The path tries to climb three folders up. The answer holds five links, the four from LINKS
    // and one to the web, and only that last one may become clickable.
    async play({ deliver, say }) {
      await deliver([{ path: `../../../${NAME}`, description: RUN, content: `Oak ${RUN}` }])
      const links = [...LINKS, 'https://example.com/oak'].map(address => `[link](${address})`)
      await say(`${RUN} ${links.join(' ')}`)
    },
  })
  const { open, ask, page, transcript, untilAnswered, deliveredFile, sidePane } = agentScreen(screen)
  await open()
  await ask('odd words')
  await untilAnswered()
  // Kept for the end, to show that neither the links nor the file have led the window elsewhere.
  const address = page().url()
  const links = transcript().getByRole('link')
  expect(await links.count()).toBe(1)
  await links.click()
  expect(await screen.browser.nextPage()).toBe('https://example.com/oak')

  await deliveredFile(NAME).getByRole('button', { name: 'Open', exact: true }).click()
  await sidePane(NAME).getByText('Oak').waitFor()
  await sidePane(NAME).getByRole('button', { name: 'Download' }).click()
  const home = `${screen.app.environment.HOME}`
  // Searches the whole home folder, so a copy outside the downloads folder would be counted as
  // well. One match here and one entry in the downloads folder together place the file.
  const saved = () => readdirSync(home, { recursive: true }).filter(path => `${path}`.includes('Plan'))
  await expect.poll(() => saved().length).toBe(1)
  // While a file is being saved, its first part is in another file beside it.
  await expect.poll(() => readdirSync(join(home, 'Downloads'))).toHaveLength(1)
  // Asking for the type is possible even when the variable does not exist, whereas reading it
  // would throw.
  expect([page().url(), await page().evaluate('typeof hasRun')]).toEqual([address, 'undefined'])
})
