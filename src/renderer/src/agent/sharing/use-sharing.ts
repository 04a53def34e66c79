// Loads and changes the access to one conversation. Each change sends the complete new state, so only one can run at a time,
// and none before the current state has loaded.

import { computed, onScopeDispose, shallowReactive } from 'vue'
import { useI18n } from 'vue-i18n'
import { callMain } from '#renderer/core/bridge.ts'
import { localizedFailure } from '#renderer/core/failure-text.ts'
import { getLogger } from '#renderer/core/logger.ts'
import { looksLikeEmail } from '#shared/mail/addresses.ts'
import type { ProjectShareState, ProjectSharing } from '#shared/types/agent-home.ts'
import { useNativeAgentShellStore } from '../agent-shell-store.ts'
import {
  isAmong,
  parseEmails,
  peopleWithAccess,
  permissionsAfterInvite,
  permissionsAfterRemove,
  permissionsAfterRoleChange,
  type ShareRole,
} from '../share-rules.ts'

const TAG = '[ShareProjectModal]'
const log = getLogger('ShareProjectModal')

/**
 * Running requests by the id of the conversation. They continue after the dialog has closed, and it may open again before
 * they end.
 */
export type RunningSaves = Map<string, Promise<unknown>>

/** `email` is the address of the person whose access changes. */
type Change = Partial<Omit<ProjectSharing, 'projectId'>> & Readonly<{ email?: string }>

type ChangeOf = (current: ProjectShareState) => Change

type Flash = Readonly<{ tone: 'info' | 'error' | 'success'; text: string }>

type State = {
  snapshot: ProjectShareState | undefined
  isLoading: boolean
  /** The change that is being saved. */
  change: Change | undefined
  /** The last change, if it has failed. The server may have received it anyway. */
  failedChange: ChangeOf | undefined
  flash: Flash | undefined
}

export const useSharing = ({
  projectId,
  title,
  runningSaves,
}: Readonly<{ projectId: string; title: string; runningSaves: RunningSaves }>) => {
  const { t } = useI18n()
  const shell = useNativeAgentShellStore()
  const state = shallowReactive<State>({
    snapshot: undefined,
    isLoading: false,
    change: undefined,
    failedChange: undefined,
    flash: undefined,
  })
  let isClosed = false
  onScopeDispose(() => {
    isClosed = true
  })

  const isOwner = computed(() => {
    const { currentUserDorovId, ownerDorovId } = state.snapshot ?? {}
    return Boolean(currentUserDorovId) && currentUserDorovId === ownerDorovId
  })
  const people = computed(() => (state.snapshot ? peopleWithAccess(state.snapshot) : []))

  const showError = (text: string): void => {
    state.flash = { tone: 'error', text }
  }

  /**
   * Keeps what is known about the user if an answer lacks it. Otherwise controls would disappear, together with the text in
   * them.
   */
  const show = (next: ProjectShareState): void => {
    const { currentUserDorovId, currentUserEmail, ownerDorovId } = state.snapshot ?? next
    const known = { currentUserDorovId, currentUserEmail, ownerDorovId: next.ownerDorovId || ownerDorovId }
    state.snapshot = next.currentUserDorovId ? next : { ...next, ...known }
  }

  const load = async (): Promise<void> => {
    state.isLoading = true
    // A state from before the end of the save would lack the change, and the next change would undo it.
    await runningSaves.get(projectId)
    const { snapshot } = state
    const answer = await callMain(main => main.nativeAgent?.getProjectShareState({ projectId }))
    state.isLoading = false
    if (!answer.success) log.warn(`share state load failed reason:${answer.error.message}`)
    // If a change was saved in the meantime, its state is newer.
    else if (!isClosed && snapshot === state.snapshot) {
      show(answer.data)
      if (state.failedChange && hasArrived(state.failedChange, answer.data))
        Object.assign(state, { failedChange: undefined, flash: undefined })
    }
  }

  /**
   * Starts from the latest state, because the server stores complete lists. Otherwise people whom another device has removed
   * would get access again.
   */
  const changeNewest = async (changeOf: ChangeOf) => {
    const newest = await callMain(main => main.nativeAgent?.getProjectShareState({ projectId }))
    if (!newest.success) return newest
    const { isPrivate, readPermissions, writePermissions } = { ...newest.data, ...changeOf(newest.data) }
    const next = { projectId, isPrivate, readPermissions, writePermissions }
    return callMain(main => main.nativeAgent?.updateProjectShareState(next))
  }

  /** Returns whether the server has accepted the change. */
  const save = async (changeOf: ChangeOf): Promise<boolean> => {
    if (!state.snapshot || !isOwner.value) return false
    if (state.change) {
      state.flash = { tone: 'info', text: t('agent.share.saveInProgress') }
      return false
    }
    state.change = changeOf(state.snapshot)
    state.flash = undefined
    const tellFailure = shell.prepareFailure()
    const saving = changeNewest(changeOf)
    runningSaves.set(projectId, saving)
    const answer = await saving
    runningSaves.delete(projectId)
    state.change = undefined
    state.failedChange = answer.success ? undefined : changeOf
    if (answer.success) {
      show(answer.data)
      return true
    }
    const text = localizedFailure(answer.error, t('agent.share.updateFailed'), TAG, 'share_update')
    if (!isClosed) showError(text)
    else {
      // A person whom the user has just removed may still have access.
      const logKey = 'agent.share.unsavedAfterClose'
      tellFailure(logKey, t(logKey, { title }))
    }
    return false
  }

  return {
    state,
    isOwner,
    people,
    load,
    showError,

    /** Returns whether everyone in the text was invited. */
    async invite(text: string, role: ShareRole): Promise<boolean> {
      const { snapshot } = state
      const emails = parseEmails(text)
      if (!snapshot || !isOwner.value || emails.length === 0) return false
      const refuse = (key: string, refused: readonly string[]): false => {
        showError(t(key, { emails: refused.join(', ') }))
        return false
      }
      const invalid = emails.filter(email => !looksLikeEmail(email))
      if (invalid.length > 0) return refuse('agent.share.invalidEmail', invalid)
      const present = emails.filter(isAmong(people.value.map(({ email }) => email)))
      if (present.length > 0) return refuse('agent.share.alreadyHasAccess', present)
      const own = emails.filter(isAmong([snapshot.currentUserEmail ?? '']))
      if (own.length > 0) return refuse('agent.share.cannotInviteSelf', own)
      if (!(await save(current => permissionsAfterInvite(current, emails, role)))) return false
      const key = role === 'editor' ? 'agent.share.invitedEditor' : 'agent.share.invitedViewer'
      state.flash = { tone: 'success', text: t(key, { count: emails.length }, emails.length) }
      return true
    },

    async changeRole(email: string, role: ShareRole): Promise<void> {
      await save(current => ({ ...permissionsAfterRoleChange(current, email, role), email }))
    },
    async removeAccess(email: string): Promise<void> {
      await save(current => ({ ...permissionsAfterRemove(current, email), email }))
    },
    async choosePrivacy(isPrivate: boolean): Promise<void> {
      if (state.snapshot && state.snapshot.isPrivate !== isPrivate) await save(() => ({ isPrivate }))
    },
  }
}

/** Whether the server already has the change. */
const hasArrived = (changeOf: ChangeOf, current: ProjectShareState): boolean =>
  describeAccess({ ...current, ...changeOf(current) }) === describeAccess(current)

const describeAccess = (sharing: ProjectShareState): string =>
  [sharing.isPrivate, ...peopleWithAccess(sharing).map(({ email, role }) => `${role} ${email}`)]
    .toSorted()
    .join()
