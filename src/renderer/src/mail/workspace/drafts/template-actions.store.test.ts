import { expect, test } from 'vitest'
import type { MailTemplatesPort } from '#renderer/compose/mail-templates-port.ts'
import { useAppToast } from '#renderer/core/toasts.ts'
import type { MailTemplate } from '#shared/types/mail-template.ts'
import { openWorkspace } from '#tests/support/store/open-workspace.ts'

const thanks = { id: 't1', name: 'Thanks', subject: '', bodyHtml: 'Thank you' } as MailTemplate

const openWithTemplates = async (templatesEnabled: boolean) => {
  const used: string[] = []
  const templates = { templatesEnabled, templates: [thanks], markUsed: (id: string) => used.push(id) }
  const opened = await openWorkspace(null, templates as unknown as MailTemplatesPort)
  await opened.settle()
  const menus: string[] = []
  opened.workspace.composeToolbar = {
    openTemplateMenu: () => menus.push(opened.workspace.state.composer?.mode ?? 'none'),
  }
  return { ...opened, used, menus }
}

test('a template is chosen in a new message, inserted, and taken out again by the toast', async () => {
  const { workspace, main, used, menus } = await openWithTemplates(true)
  const toolbar = workspace.composeToolbar
  workspace.composeToolbar = null
  const composing = workspace.composeFromTemplate()
  await expect.poll(() => workspace.state.composer?.mode).toBe('new')
  // The composer takes its time to appear.
  workspace.composeToolbar = toolbar
  await composing
  expect(menus).toEqual(['new'])

  const body: string[] = []
  const insertTemplate = ({ bodyHtml }: MailTemplate) => {
    body.push(bodyHtml)
    return () => body.pop()
  }
  workspace.composerRef = { insertTemplate } as unknown as typeof workspace.composerRef
  workspace.onSelectTemplate(thanks, { searched: true })
  expect([body, used]).toEqual([['Thank you'], ['t1']])
  expect(main.usageEvents()).toContainEqual(['compose_template_inserted', { count: 1, searched: true }])
  useAppToast().toasts.value[0]?.action?.onClick()
  expect(body).toEqual([])

  workspace.composerRef = { insertTemplate: () => null } as unknown as typeof workspace.composerRef
  workspace.onSelectTemplate(thanks, { searched: false })
  expect([main.toastTexts()[0], used]).toEqual([expect.stringContaining('Finish'), ['t1']])
})

test('a user without templates gets no composer for one', async () => {
  const { workspace, menus } = await openWithTemplates(false)
  await workspace.composeFromTemplate()
  expect([workspace.state.composer, menus]).toEqual([null, []])
})
