/*
 * Takes templates through the mail workspace: choosing one for a new message, inserting and
 * undoing it, making one from an open message, and the shortcut. Each test starts from one helper,
 * which loads the templates and puts in a toolbar that only records requests for its menu. Where a
 * composer has to act, a stub with just the needed methods replaces it, so that the test decides
 * when uploads end or an undo expires.
 */
import { expect, test } from 'vitest'
import { effectScope } from 'vue'
import { useMailTemplates } from '#renderer/compose/store/mail-templates-store.ts'
import { useInternalUser } from '#renderer/core/internal-user.ts'
import { CommandId } from '#renderer/core/keymap/command-ids.ts'
import { getCommand } from '#renderer/core/keymap/commands.ts'
import type { ContextKey } from '#renderer/core/keymap/contexts.ts'
import { useAppToast } from '#renderer/core/toasts.ts'
import type { MailTemplate } from '#shared/types/mail-template.ts'
import { afterUse } from '#tests/support/after-use.ts'
import { openWorkspace } from '#tests/support/store/open-workspace.ts'
import { useTemplateCommand } from '../mail-commands.ts'

/** Opens the mail screen with the sample user's three templates. */
const openWithTemplates = async (isInternalUser: boolean) => {
  const opened = await openWorkspace()
  await opened.settle()
  const user = useInternalUser()
  // Waits for the flag to load before setting it, as a later answer could overwrite the test's
  // value.
  await expect.poll(() => user.dogfoodLoaded).toBe(true)
  user.isDogfood = isInternalUser
  const templates = useMailTemplates()
  await templates.ensureLoaded()
  const menus: string[] = []
  opened.workspace.composeToolbar = {
    // Records the mode at the moment of the request: a menu opened before its composer would show
    // up as `none`.
    openTemplateMenu: () => menus.push(opened.workspace.state.composer?.mode ?? 'none'),
  }
  return { ...opened, templates, menus }
}

test('a template is chosen in a new message, inserted, and removed again by the toast', async () => {
  const { workspace, main, templates, menus } = await openWithTemplates(true)
  const toolbar = workspace.composeToolbar
  workspace.composeToolbar = null
  const composing = workspace.composeFromTemplate()
  await expect.poll(() => workspace.state.composer?.mode).toBe('new')
  // The composer appears only now.
  workspace.composeToolbar = toolbar
  await composing
  expect(menus).toEqual(['new'])

  const body: string[] = []
  let goOnWriting = () => {}
  const insertTemplate = ({ bodyHtml }: MailTemplate, onUndoOutdated: () => void) => {
    body.push(bodyHtml)
    // Kept so that the test can later play a user who writes on, after which the undo no longer
    // fits the text.
    goOnWriting = onUndoOutdated
    return () => body.pop()
  }
  workspace.composerRef = { insertTemplate } as unknown as typeof workspace.composerRef
  const chosen = templates.templates[2]
  if (!chosen) throw new Error('The sample user has three templates')
  workspace.onSelectTemplate(chosen, { searched: true })
  expect(body).toEqual([chosen.bodyHtml])
  // The use is counted and moves the template from the third place to the first.
  expect(templates.templates[0]).toMatchObject({ id: chosen.id, useCount: 1 })
  expect(main.usageEvents()).toContainEqual(['compose_template_inserted', { count: 3, searched: true }])
  useAppToast().toasts.value[0]?.action?.onClick()
  expect(body).toEqual([])
  workspace.onSelectTemplate(chosen, { searched: true })
  const toastCount = useAppToast().toasts.value.length
  // Writing on withdraws the toast, as its undo is out of date.
  goOnWriting()
  expect(useAppToast().toasts.value).toHaveLength(toastCount - 1)

  // A composer that returns null has inserted nothing, so the count stays at 2 from the two
  // insertions above.
  workspace.composerRef = { insertTemplate: () => null } as unknown as typeof workspace.composerRef
  workspace.onSelectTemplate(chosen, { searched: false })
  expect(main.toastTexts()[0]).toContain('Finish')
  expect(templates.templates[0]?.useCount).toBe(2)
})

test('a message can become a template once its pictures are uploaded, and only while it is open', async () => {
  const { workspace } = await openWithTemplates(true)
  const uploads = Promise.withResolvers<[]>()
  // Read anew at each `templateSnapshot` call, so the later false arrives only if a new snapshot
  // is taken after the uploads.
  let hasUnsavedImages = true
  const composer = {
    templateSnapshot: () => ({ subject: 'Offer', bodyHtml: '<img>', hasUnsavedImages }),
    waitForUploads: () => uploads.promise,
  }
  workspace.composerRef = composer as unknown as typeof workspace.composerRef
  workspace.openSaveTemplate()
  expect(workspace.templateToSave?.hasUnsavedImages).toBe(true)
  hasUnsavedImages = false
  uploads.resolve([])
  await expect.poll(() => workspace.templateToSave?.hasUnsavedImages).toBe(false)
  workspace.composerRef = null
  expect(workspace.templateToSave).toBeNull()
})

test('the shortcut for templates also opens a new message, but not behind a dialog', async () => {
  const { workspace, menus } = await openWithTemplates(true)
  const scope = effectScope()
  afterUse(() => scope.stop())
  // The scope takes the place of a component, and stopping it ends what the command has set up.
  scope.run(() => useTemplateCommand(workspace))
  const command = getCommand(CommandId.ComposeInsertTemplate)
  const isOffered = (...contexts: ContextKey[]) => command?.when?.(new Set(contexts))
  expect([isOffered('mode.mail'), isOffered('mode.mail', 'settings.open')]).toEqual([true, false])
  await command?.run()
  expect(isOffered('mode.mail', 'compose.open')).toBe(true)
  // The first run has opened a composer, and this one uses the menu with it open.
  await command?.run()
  expect(menus).toEqual(['new', 'new'])
})

test('a user without templates gets no composer for one', async () => {
  const { workspace, menus } = await openWithTemplates(false)
  // The toolbar is in place, so empty `menus` means that nobody asked for the menu.
  await workspace.composeFromTemplate()
  expect([workspace.state.composer, menus]).toEqual([null, []])
})
