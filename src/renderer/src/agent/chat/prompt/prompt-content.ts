// The user's input in a prompt. Exists as long as its composer.

import { tryOnScopeDispose } from '@vueuse/core'
import { computed, ref, shallowRef } from 'vue'
import { whenServersAnswerAgain } from '#renderer/composables/network-status.ts'
import { callMain } from '#renderer/core/bridge.ts'
import { getNumberFormat, i18n, uiLocale } from '#renderer/core/i18n/i18n.ts'
import { showToast } from '#renderer/core/toasts.ts'
import { toAgentFileProxyUrl } from '#shared/agent/file-url.ts'
import type { DezarudSelection } from '#shared/types/dezarud.ts'
import type { PrivateFileRef, UnsentPrompt } from '../../session/types.ts'
import { useVelmoraSkills } from '../../skills-store.ts'
import { createAttachment, toAskAttachments, uploadAttachment } from './attachments.ts'
import type {
  AgentPromptComposerProps,
  AttachContext,
  AttachmentChip,
  SkillCommand,
  SkillSelection,
} from './composer-state.ts'

const MAXIMUM_ATTACHMENTS = 10

export type PromptContent = ReturnType<typeof usePromptContent>

export const usePromptContent = (inputs: AgentPromptComposerProps) => {
  const { getSkillPrompt } = useVelmoraSkills()
  const text = ref('')
  const attachments = shallowRef<readonly AttachmentChip[]>([])
  const skill = shallowRef<SkillSelection | null>(null)
  const context = shallowRef<AttachContext | null>(null)
  /** The host has attached the context automatically. */
  const isContextAutomatic = ref(false)
  /** One of the user's own skills that was chosen and is still loading. */
  const awaitedSkill = shallowRef<Pick<SkillSelection, 'displayName'> | null>(null)
  const chosenDestination = shallowRef<DezarudSelection | null>(null)
  /** Null when a team's agent runs the conversation, because it cannot post messages. */
  const destination = computed(() => (inputs.offerDezarud ? chosenDestination.value : null))

  const prewarm = (): void => {
    if (inputs.prewarmOnType) void callMain(main => main.nativeAgent?.prewarm())
  }

  /** The files of failed uploads, kept for another attempt: a pasted picture may exist nowhere else. */
  const failedFiles = new WeakMap<AttachmentChip, File>()
  const upload = async (file: File, chip: AttachmentChip): Promise<void> => {
    const uploaded = { ...chip, ...(await uploadAttachment(file, chip)) }
    if (uploaded.failed) failedFiles.set(uploaded, file)
    attachments.value = attachments.value.map(other => (other.id === chip.id ? uploaded : other))
  }
  whenServersAnswerAgain(() => {
    attachments.value = attachments.value.map(chip => {
      const file = failedFiles.get(chip)
      if (!file) return chip
      const again = { ...chip, uploading: true, failed: false }
      void upload(file, again)
      return again
    })
  })

  const clearAttachments = (): void => {
    attachments.value.forEach(releasePreview)
    attachments.value = []
  }
  const setSkill = (selected: SkillSelection | null): void => {
    skill.value = selected
    awaitedSkill.value = null
  }
  const setDestination = (selected: DezarudSelection | null): void => {
    chosenDestination.value = selected
  }
  /** Does not count the context. */
  const hasContent = computed(
    () =>
      text.value.trim() !== '' ||
      attachments.value.length > 0 ||
      skill.value !== null ||
      awaitedSkill.value !== null ||
      destination.value !== null,
  )
  tryOnScopeDispose(() => {
    clearAttachments()
    setSkill(null)
    setDestination(null)
  })

  return {
    text,
    attachments,
    skill,
    context,
    isContextAutomatic,
    awaitedSkill,
    /** The recipient in the team chat. Null when the prompt is for the agent. */
    destination,
    setDestination,
    hasContent,
    prewarm,

    /** Adds files, and starts to upload them at once. */
    ingestFiles(files: readonly File[]): void {
      if (inputs.textOnly) {
        const logKey = 'agent.dezarudChat.textOnly'
        showToast({ tone: 'info', text: i18n.global.t(logKey), logKey })
        return
      }
      if (files.length > 0) prewarm()
      const room = Math.max(0, MAXIMUM_ATTACHMENTS - attachments.value.length)
      if (files.length > room) {
        const logKey = 'agent.composer.tooManyFiles'
        const limit = getNumberFormat(uiLocale()).format(MAXIMUM_ATTACHMENTS)
        showToast({ tone: 'warn', text: i18n.global.t(logKey, { limit }), logKey })
      }
      for (const file of files.slice(0, room)) {
        const chip = createAttachment(file)
        attachments.value = [...attachments.value, chip]
        void upload(file, chip)
      }
    },

    removeAttachment(id: string): void {
      attachments.value.filter(chip => chip.id === id).forEach(releasePreview)
      attachments.value = attachments.value.filter(chip => chip.id !== id)
    },

    /** Inserts a prompt that was sent but not received before the current text. */
    takeBack({ text: unsent, images, files, destination: given = null }: UnsentPrompt): void {
      if (!unsent.trim() && images.length + files.length === 0) return
      // Text for the agent or for other recipients must not be posted just because it now shares a prompt.
      setDestination(hasContent.value && chosenDestination.value !== given ? null : given)
      text.value = [unsent, text.value].filter(part => part.trim() !== '').join('\n\n')
      attachments.value = [...images.map(toImageChip), ...files.map(toFileChip), ...attachments.value]
    },

    readUnsent(): UnsentPrompt {
      if (context.value && 'content' in context.value) return { text: '', images: [], files: [] }
      return {
        text: text.value,
        ...toAskAttachments(attachments.value),
        destination: destination.value,
      }
    },

    setUploadsAside(): () => void {
      const { missing = [], uploaded = [] } = Object.groupBy(attachments.value, ({ uploading, failed }) =>
        uploading || failed ? 'missing' : 'uploaded',
      )
      attachments.value = uploaded
      return () => {
        attachments.value = [...attachments.value, ...missing]
      }
    },

    /** Replaces the previous skill. */
    setSkill,

    /** Returns whether the skill is selected now. A skill without instructions never is. */
    async chooseSkill({ slug, label: displayName, prompt }: SkillCommand): Promise<boolean> {
      const awaited = { displayName }
      awaitedSkill.value = awaited
      const bodyMd = prompt.trim() || (await getSkillPrompt(slug)).trim()
      // Meanwhile the user has chosen another skill, sent the prompt or left.
      if (awaitedSkill.value !== awaited) return false
      awaitedSkill.value = null
      if (bodyMd) skill.value = { slug, displayName, bodyMd }
      return bodyMd !== ''
    },

    setContext(attached: AttachContext | null, isAutomatic = false): void {
      context.value = attached
      isContextAutomatic.value = attached !== null && isAutomatic
    },

    /** Removes everything but the context. */
    clear(): void {
      text.value = ''
      clearAttachments()
      setSkill(null)
      setDestination(null)
    },
  }
}

const releasePreview = ({ previewUrl }: AttachmentChip): void => URL.revokeObjectURL(previewUrl)

const UPLOADED = { name: '', ext: '', size: 0, url: '', previewUrl: '', privateStorageUrl: '' } as const

const toImageChip = (url: string): AttachmentChip => ({
  ...UPLOADED,
  id: crypto.randomUUID(),
  kind: 'image',
  url,
  previewUrl: toAgentFileProxyUrl(url),
  uploading: false,
  failed: false,
})

const toFileChip = (file: PrivateFileRef): AttachmentChip => ({
  ...UPLOADED,
  ...file,
  id: crypto.randomUUID(),
  kind: 'file',
  uploading: false,
  failed: false,
})
