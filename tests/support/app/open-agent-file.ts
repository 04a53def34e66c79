import type { Page } from 'playwright'
import { waitFor } from '../wait-for.ts'

/**
 * Opens a delivered file in the dialog over the window, through its store, and waits until it shows. `receiver` is the
 * script of the function that gets questions for the agent.
 */
export const openAgentFile = async (
  page: Page,
  projectId: string,
  path: string,
  receiver = 'null',
): Promise<void> => {
  const store = `document.querySelector('#app').__vue_app__.config.globalProperties.$pinia._s.get('agentFileModal')`
  const file = JSON.stringify({ name: path, path })
  const ask = `${store}.openProducedFile(${JSON.stringify(projectId)}, ${file}, ${receiver})`
  // Tries again, as a user would. The agent's code is loaded only after the first mail shows, so on a busy machine the
  // time for opening the file can run out, or the page can be loaded again.
  const isTried = async () => {
    const outcome = await page.evaluate<string>(ask)
    return outcome !== 'timeout' && outcome
  }
  const outcome = await waitFor('the dialog of files', isTried, 120_000)
  if (outcome !== 'opened') throw new Error(`${path} does not open: ${outcome}`)
}
