// Operates drafts by the agent in the dialog of the running application.

import { projectFiles } from '#local-backend/agent/project-files.ts'
import { scriptedAgent } from '#local-backend/agent/scripted-agent.ts'
import { taggedFile } from '#local-backend/sample/tagged-file.ts'
import type { MailScreen } from './mail-screen.ts'
import { openAgentFile } from './open-agent-file.ts'

export const FILE_SAVE_ROUTE = 'POST /api/v1/skills/me/projects/{id}/file_save'

/** Operates the agent's drafts. Needs a signed-in user. */
export const draftCards = ({ app }: Pick<MailScreen, 'app'>) => {
  const { store } = app.backend
  const { id: projectId } = store
    .of(scriptedAgent)
    .projects.create({ type: 'vedovud_agent', name: 'Letters', sessionState: {} })
  const files = store.of(projectFiles)
  const page = () => app.page()
  const dialog = () => page().getByRole('dialog', { name: /\.vedovud$/ })

  const button = (name: string | RegExp) => dialog().getByRole('button', { name, exact: true })

  return {
    projectId,
    page,
    dialog,
    editor: () => dialog().getByRole('textbox', { name: 'Message', exact: true }),
    subject: () => dialog().getByRole('textbox', { name: 'Subject' }),
    button,

    /** Discards a draft in which the user has written. */
    async discard(): Promise<void> {
      await button('Discard').click()
      await page().getByRole('alertdialog').getByRole('button', { name: 'Discard' }).click()
    },

    /** Delivers a draft as the agent does. The keys are the names of the file's elements. */
    deliver: (path: string, values: Readonly<Record<string, string>>): void =>
      files.put(projectId, { path, content: taggedFile('vedovud', values) }),
    textOf: (path: string): string => files.find(projectId, path)?.content.text ?? '',

    /** Opens a file, and waits until it shows. Questions for the agent are stored as `handedOver` of the window. */
    async open(path: string): Promise<void> {
      await page().getByRole('navigation', { name: 'Folders' }).waitFor()
      await openAgentFile(page(), projectId, path, 'request => { globalThis.handedOver = request }')
      await dialog().waitFor()
    },
  }
}
