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
  // The agent's code is loaded after the first mail shows.
  await waitFor('the dialog of files', () => page.evaluate(`Boolean(${store})`))
  const ask = () =>
    page.evaluate<string>(
      `${store}.openProducedFile(${JSON.stringify(projectId)}, ${JSON.stringify({ name: path, path })}, ${receiver})`,
    )
  let outcome = await ask()
  // While a window starts on a busy machine, the time for opening a file can run out. A user clicks again.
  while (outcome === 'timeout') outcome = await ask()
  if (outcome !== 'opened') throw new Error(`${path} does not open: ${outcome}`)
}
