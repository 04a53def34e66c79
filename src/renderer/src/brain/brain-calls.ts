// Calls the main process for the brain's screens. Nothing here changes the store: a changed persona is reported by an
// event. Each call returns its value or rejects: with an error of `brain-errors.ts` where the screens tell refusals
// apart, else with a plain one.

import { callMain, IPC_UNAVAILABLE, type MainProcess } from '#renderer/core/bridge.ts'
import { EMAIL_BRAIN_AGENT_NOT_READY_CODE } from '#shared/agent/skill-errors.ts'
import type { IpcError, IpcResult } from '#shared/types/ipc-result.ts'
import { EmailBrainAgentNotReadyError, EmailBrainFixError, EmailBrainSkillsError } from './brain-errors.ts'

type BrainApi = NonNullable<MainProcess['emailBrain']>
/**
 * The failure may be empty, so an implementation has to supply its own code or message where it
 * needs one.
 */
type ToError = (failure: Partial<IpcError>) => Error
export type RequestOf<Name extends keyof BrainApi> = Parameters<BrainApi[Name]>[0]

const UNKNOWN_CODE = 'unknown'

/**
 * Used wherever a call names no other conversion; code and status are dropped.
 */
const plainError: ToError = ({ message }) => new Error(message ?? 'Doduz Adevu request failed')

const skillsError: ToError = ({ code = UNKNOWN_CODE, status, message }) =>
  new EmailBrainSkillsError(code, status, message)

/**
 * The code for an assistant that is not ready gets its own class, so that screens can tell it by
 * type. Other refusals keep their code and status, with `unknown` for a missing code.
 */
export const fixError: ToError = ({ code = UNKNOWN_CODE, status, message = 'Doduz Adevu fix failed' }) =>
  code === EMAIL_BRAIN_AGENT_NOT_READY_CODE
    ? new EmailBrainAgentNotReadyError(message)
    : new EmailBrainFixError(code, status, message)

/**
 * Differs from `fixError` in that other refusals lose their code and status, and leave just the
 * message.
 */
const addCategoryError: ToError = ({ code, message = 'Category add-via-prompt failed' }) =>
  code === EMAIL_BRAIN_AGENT_NOT_READY_CODE ? new EmailBrainAgentNotReadyError(message) : new Error(message)

/**
 * Turns the result object of the bridge into a value or a rejection. `toError` decides which error
 * a refusal becomes.
 */
export const askBrain = async <Data>(
  call: (brain: BrainApi) => Promise<IpcResult<Data>>,
  toError = plainError,
): Promise<Data> => {
  const result = await callMain(main => main.emailBrain && call(main.emailBrain))
  // A success without data counts as a failure: `{ success: true, data: undefined }` goes on with
  // an empty failure and, by default, rejects with "request failed". Null, false and 0 are data
  // and are returned.
  if (result.success && result.data !== undefined) return result.data
  const failure: Partial<IpcError> = result.success ? {} : result.error
  // A missing bridge is no refusal, so it is handled before `toError` and gives the same error for
  // all calls.
  throw failure.code === IPC_UNAVAILABLE ? new Error('Doduz Adevu bridge unavailable') : toError(failure)
}

/** Makes a call that returns nothing but its success. */
const tellBrain = async (
  call: (brain: BrainApi) => Promise<IpcResult<unknown>>,
  toError = plainError,
): Promise<void> => {
  // Drops the value, but the call still has to answer with some data, or `askBrain` rejects.
  await askBrain(call, toError)
}

export const brainCalls = {
  refresh: () => tellBrain(brain => brain.refresh()),
  fixItem: (request: RequestOf<'fixItem'>) => tellBrain(brain => brain.fixItem(request), fixError),
  forgetItem: (item: RequestOf<'forgetItem'>) => tellBrain(brain => brain.forgetItem(item)),
  addWritingRule: (rule: RequestOf<'addWritingRule'>) => tellBrain(brain => brain.addWritingRule(rule)),
  setWritingRule: (change: RequestOf<'setWritingRule'>) => tellBrain(brain => brain.setWritingRule(change)),
  deleteWritingRule: (rule: RequestOf<'deleteWritingRule'>) =>
    tellBrain(brain => brain.deleteWritingRule(rule)),

  /** Returns a category that could be added. Nothing is stored yet. */
  addCategoryViaPrompt: (request: RequestOf<'addCategoryViaPrompt'>) =>
    askBrain(brain => brain.addCategoryViaPrompt(request), addCategoryError),

  getLibrarySkills: () => askBrain(brain => brain.getLibrarySkills()),
  installLibrarySkill: (skill: RequestOf<'installLibrarySkill'>) =>
    tellBrain(brain => brain.installLibrarySkill(skill)),
  uninstallSkill: (skill: RequestOf<'uninstallSkill'>) => tellBrain(brain => brain.uninstallSkill(skill)),
  // The three setters return what the main process answers, so a caller can use the stored state.
  // They and the deletion below reject with `skillsError`, which keeps code and status; installing
  // and uninstalling use the plain error.
  setSkillAutoExecute: (change: RequestOf<'setSkillAutoExecute'>) =>
    askBrain(brain => brain.setSkillAutoExecute(change), skillsError),
  setSkillTrigger: (change: RequestOf<'setSkillTrigger'>) =>
    askBrain(brain => brain.setSkillTrigger(change), skillsError),
  setSkillSchedule: (change: RequestOf<'setSkillSchedule'>) =>
    askBrain(brain => brain.setSkillSchedule(change), skillsError),
  deleteSkillSchedule: (skill: RequestOf<'deleteSkillSchedule'>) =>
    tellBrain(brain => brain.deleteSkillSchedule(skill), skillsError),
}
