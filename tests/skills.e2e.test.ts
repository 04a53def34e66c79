/*
 * Changes the list of skills through the dialog in each way it offers, then restarts the
 * application to see that list and modes were kept. The helpers look up the page and the dialog
 * anew at each use, so they also work after the restart, once the agent and the dialog have been
 * opened again.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { json } from '#local-backend/answers.ts'
import { agentScreen } from './support/app/agent-screen.ts'
import { createMailScreen } from './support/app/mail-screen.ts'
import { temporaryFolder } from './support/temporary-folder.ts'

const openSkills = async () => {
  const screen = await createMailScreen({ isLifelike: true })
  const { app, signIn } = screen
  await signIn()
  const agent = agentScreen(screen)
  await agent.open()
  const dialog = () => app.page().getByRole('dialog', { name: 'Skills and automations' })
  const press = (name: string) => dialog().getByRole('button', { name, exact: true }).click()
  const open = () => app.page().getByRole('button', { name: 'Skills', exact: true }).click()
  await open()
  return {
    app,
    agent,
    dialog,
    press,
    open,
    names: () => dialog().locator('[data-row-key] b').allInnerTexts(),
    async importFile(content: string) {
      const path = join(temporaryFolder(), 'list.md')
      writeFileSync(path, content)
      // Waiting starts before the click, because the chooser can open at once.
      const chooser = app.page().waitForEvent('filechooser')
      await press('Import a file')
      await (await chooser).setFiles(path)
    },
    toast: (text: RegExp) => app.page().getByText(text).waitFor(),
  }
}

/**
 * The dialog and its messages show the display name, not the short name.
 */
const SKILL = '---\nname: to-do-list\ndisplay_name: To-do list\ndescription: Lists what is to do\n---\n'

test('skills can be added, imported, switched and removed, and are the same after a restart', async () => {
  const { app, agent, dialog, press, open, names, importFile, toast } = await openSkills()
  await press('Add: Newsletter digest')
  await expect.poll(names).toContain('Newsletter digest')

  // Three imports, three outcomes: an empty file is refused, a proper one is added, and the same
  // one again is refused because its name is taken.
  await importFile('')
  await toast(/does not begin with the name/)
  await importFile(SKILL)
  await toast(/“To-do list” is now one of your skills/)
  await importFile(SKILL)
  await toast(/You have a skill of this name already/)

  const modes = (skill: string) => dialog().getByRole('group', { name: `When “${skill}” runs` })
  await modes('To-do list').getByRole('button', { name: 'By itself' }).click()
  await modes('To-do list').locator('[aria-pressed=true]', { hasText: 'By itself' }).waitFor()

  // Only the first removal meets this failure. The skill must stay in the list then, and the same
  // steps succeed the second time.
  app.backend.faults.plan('POST /api/v1/skills/me/newsletter-digest/uninstall', { answer: json({}, 500) })
  await press('Remove “Newsletter digest”')
  // Names are matched exactly, so this presses the button that confirms and not the one that names
  // the skill.
  await press('Remove')
  await dialog().getByRole('alert').getByText('This did not work').waitFor()
  expect(await names()).toContain('Newsletter digest')
  await press('Remove “Newsletter digest”')
  await press('Remove')
  await dialog().getByRole('button', { name: 'Add: Newsletter digest' }).waitFor()

  await app.process().quit()
  await app.startAgain()
  await agent.open()
  await open()
  await expect.poll(names).toContain('To-do list')
  expect(await names()).not.toContain('Newsletter digest')
  await modes('To-do list').locator('[aria-pressed=true]', { hasText: 'By itself' }).waitFor()
})
