import type { Page } from 'playwright'
import { waitFor } from '../wait-for.ts'

/**
 * Opens a file that the agent has delivered in the dialog over the window, by asking its store. `receiver` is the script
 * of the conversation that opens it. Settles when the file shows.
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
  // The agent's code is loaded after the first mail shows. While a window starts on a busy machine, the time for opening
  // a file can run out, and the page can be loaded again. A user clicks again.
  const isTried = async () => {
    const outcome = await page.evaluate<string>(ask)
    return outcome !== 'timeout' && outcome
  }
  const outcome = await waitFor('the dialog of files', isTried, 120_000)
  if (outcome !== 'opened') throw new Error(`${path} does not open: ${outcome}`)
}
