// Inserts and saves mail templates in the composer of the mail screen. Does nothing while templates are switched off.

import { until } from '@vueuse/core'
import { nextTick, shallowRef, watch } from 'vue'
import { useMailTemplates, useMailTemplatesFeature } from '#renderer/compose/store/mail-templates-store.ts'
import { parseCanonicalInert } from '#renderer/core/html/canonical-parse.ts'
import { i18n } from '#renderer/core/i18n/i18n.ts'
import { useTracking } from '#renderer/core/telemetry/use-tracking.ts'
import { dismissToast } from '#renderer/core/toasts.ts'
import { useUserScope } from '#renderer/core/user-scope.ts'
import type { MailTemplate } from '#shared/types/mail-template.ts'
import type { WorkspaceContext } from '../workspace-context.ts'
import type { createComposerSlot } from './composer-slot.ts'
import type { TemplateSnapshot } from './draft-session.ts'

export const createTemplateActions = (context: WorkspaceContext<typeof createComposerSlot>) => {
  const { state, composerRef, composeToolbar, actions } = context
  const templates = useMailTemplates()
  const { templatesEnabled } = useMailTemplatesFeature()
  const { track } = useTracking()
  const user = useUserScope()
  const { t } = i18n.global
  /** The new template, while the dialog asks for its name. */
  const templateToSave = shallowRef<TemplateSnapshot | null>(null)
  // Cleared with each composer: the dialog would show again over the next message.
  watch(
    composerRef,
    () => {
      templateToSave.value = null
    },
    { flush: 'sync' },
  )

  return {
    templatesEnabled,
    templateToSave,

    onSelectTemplate(template: MailTemplate, { searched }: Readonly<{ searched: boolean }>): void {
      let toastId = ''
      const undo = composerRef.value?.insertTemplate(template, () => dismissToast(toastId))
      if (!undo) {
        const logKey = 'mailTemplates.finishAiWriteFirst'
        user.showToast({ tone: 'info', text: t('mailTemplates.finishAiWriteFirst'), logKey })
        return
      }
      track('compose_template_inserted', { count: templates.templates.length, searched })
      templates.markUsed(template.id)
      toastId = user.showToast({
        tone: 'success',
        text: t('mailTemplates.insertedToast', { name: template.name }),
        logKey: 'mailTemplates.insertedToast',
        action: { label: t('mailTemplates.undo'), onClick: undo },
      })
    },

    /** Whether the message has anything to save as a template. A picture alone is enough. */
    composerHasTemplateContent(): boolean {
      const snapshot = composerRef.value?.templateSnapshot()
      if (!snapshot) return false
      const body = parseCanonicalInert(snapshot.bodyHtml)
      return Boolean(snapshot.subject.trim() || body.textContent.trim() || body.querySelector('img'))
    },

    openSaveTemplate(): void {
      const composer = composerRef.value
      if (!templatesEnabled.value || !composer) return
      const snapshot = composer.templateSnapshot()
      templateToSave.value = snapshot
      // The dialog asks the user to wait until the pictures are uploaded.
      void composer.waitForUploads()?.then(() => {
        if (templateToSave.value === snapshot) templateToSave.value = composer.templateSnapshot()
      })
    },

    onTemplateSaved(name: string): void {
      const logKey = 'mailTemplates.savedToast'
      user.showToast({ tone: 'success', text: t('mailTemplates.savedToast', { name }), logKey })
    },

    /** Opens the choice of templates in the open composer, or in a new one. */
    async composeFromTemplate(): Promise<void> {
      if (!templatesEnabled.value) return
      if (!state.composer) await actions.openComposer('new', { source: 'shortcut' })
      // Right after the start the composer's code is still loading.
      await until(() => composeToolbar.value !== null || !state.composer).toBe(true)
      await nextTick()
      composeToolbar.value?.openTemplateMenu()
    },
  }
}
