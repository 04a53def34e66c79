// Reads the results of the tools for skills. Each tool writes its result as Markdown for the agent.

import type { Translate } from '#renderer/core/i18n/translate.ts'
import type { IconName } from '#renderer/core/icons.ts'
import { cutText } from '#shared/text/cut.ts'
import { type StepInputs, type StepState, stepState } from './step-state.ts'
import { argumentText, lastPathSegment, parseArgs, TOOL_DONE_MARKER } from './tool-call.ts'

/**
 * The common result of all readers. Only the readers that work with a path set `chipTitle`.
 */
export type SkillStep = Readonly<{
  icon: IconName
  title: string
  chip: string
  /** The complete path, if the chip shows only its end. */
  chipTitle?: string
  state: StepState
  /** Null when there is nothing to show. */
  detail: SkillDetail | null
}>

/**
 * `text` is what is shown and `copyText` what the button copies. They differ where the text is an
 * excerpt or a part, such as a path taken from a longer result.
 */
export type SkillDetail = Readonly<{
  label: string
  text: string
  copyText: string
  isError?: boolean
  isPassed?: boolean
  /** Shown instead of the text. */
  names?: readonly string[]
  /** A web address, which is safe for a link. */
  downloadUrl?: string
}>

/**
 * Gets the parsed arguments and the text ready for use. The inputs are passed on as well, because
 * each reader derives the state itself, some with their own test for a failure.
 */
type Reader = (step: {
  inputs: StepInputs
  args: Readonly<Record<string, unknown>>
  /** The text of the result. Empty while there is none. */
  content: string
  t: Translate
}) => SkillStep

/** Describes a step of one of the six tools. */
export const readSkillStep = (inputs: StepInputs, t: Translate): SkillStep => {
  // A tool without an entry in the table is described like the use of a skill.
  const read = READERS[inputs.toolCall.function.name] ?? readUse
  const step = read({ inputs, args: parseArgs(inputs.toolCall), content: inputs.message?.content ?? '', t })
  // The marker stands for a finished tool whose result is not known, so a detail made from it
  // would show something the tool did not write. Title, chip and state remain.
  return inputs.message === TOOL_DONE_MARKER ? { ...step, detail: null } : step
}

/**
 * The number of characters of an example that are shown. A text of 200 stays whole; one of 201 is
 * cut and gets an ellipsis.
 */
const EXCERPT_LIMIT = 200

const readList: Reader = ({ inputs, content, t }) => {
  const state = stepState(inputs)
  // The bold name must directly follow the bullet, so "- see **Not this**" is skipped. The
  // character classes exclude line breaks, which keeps a match within one line. Repeated names
  // stay in the list and in the count.
  const names = [...content.matchAll(/^[^\S\r\n]*[-*][^\S\r\n]*\*\*([^*\r\n]+)\*\*/gm)].map(([, name = '']) =>
    name.trim(),
  )
  const found: SkillDetail = { label: t('agent.steps.skills', {}), text: '', names, copyText: content }
  return {
    icon: 'list',
    title: t('agent.steps.browsedExampleSkills', {}),
    chip: countText('agent.steps.skillCount', names.length, t),
    state,
    detail: state === 'error' ? failure('agent.steps.failed', content, t) : names.length > 0 ? found : null,
  }
}

const readExample: Reader = ({ inputs, args, content, t }) => {
  const state = stepState(inputs)
  // The surrounding text is removed first, so that the limit applies to the skill itself and the
  // button copies only the skill.
  const skill = skillTextOf(content)
  return {
    icon: 'fileText',
    title: t('agent.steps.readExampleSkill', {}),
    chip: firstText(args.skill_name, args.name) || t('agent.steps.noName', {}),
    state,
    detail:
      state === 'error'
        ? failure('agent.steps.failed', content, t)
        : {
            label: t('agent.steps.skillMdExcerpt', {}),
            text: skill.length > EXCERPT_LIMIT ? `${cutText(skill, EXCERPT_LIMIT)}…` : skill,
            copyText: skill,
          },
  }
}

const readCreation: Reader = ({ inputs, args, content, t }) => {
  const state = stepState(inputs)
  // The path must be on the same line as the phrase and ends with that line. Without a match, the
  // detail shows the whole result.
  const path = /initialized successfully at[^\S\r\n]+(.*)/i.exec(content)?.[1]?.trim()
  return {
    icon: 'circlePlus',
    title: t(state === 'error' ? 'agent.steps.skillInitFailed' : 'agent.steps.createdSkill', {}),
    chip: firstText(args.skill_name, args.name) || t('agent.steps.noName', {}),
    state,
    detail:
      state === 'error'
        ? failure('agent.steps.error', content, t)
        : { label: t('agent.steps.initializedAt', {}), text: path || content, copyText: content },
  }
}

const readCheck: Reader = ({ inputs, args, content, t }) => {
  // Here a result fails unless it contains the bold passed status. An empty or unfamiliar answer
  // is therefore an error, not a success.
  const state = stepState(inputs, text => !/\*\*Status:\s*PASSED\*\*/i.test(text))
  const row = { ...pathChip(args, t), state }
  const title = t('agent.steps.validated', {})
  // Must come before the rest: without a result there are no issues to read, and everything that
  // is not done is described as a failed check below.
  if (state === 'pending' || state === 'running') return { ...row, icon: 'circleCheck', title, detail: null }
  if (state === 'done') {
    const label = t('agent.steps.skillStructureValidated', {})
    return {
      ...row,
      icon: 'circleCheck',
      title,
      detail: { label, text: content, copyText: content, isPassed: true },
    }
  }
  // Can be empty although the check failed, for example if the result has no list of errors. The
  // label then counts 0, and the text falls back to the whole result.
  const issues = issuesIn(content)
  return {
    ...row,
    icon: 'circleX',
    title: t('agent.steps.validationFailed', {}),
    detail: {
      label: countText('agent.steps.issueCount', issues.length, t),
      text: issues.join('\n') || content,
      copyText: content,
      isError: true,
    },
  }
}

const readPackage: Reader = ({ inputs, args, content, t }) => {
  // Looks at the start of every line, because a failure can follow lines that report success.
  // "Failed to upload" after the address is enough to make the step an error.
  const state = stepState(inputs, text => /^[^\S\r\n]*(?:error|packaging aborted|failed)/im.test(text))
  // The name in the result is preferred to the last part of the path, which can differ from it.
  const name = /skill\s+'([^']+)'\s+packaged/i.exec(content)?.[1]?.trim()
  const { chip, chipTitle } = pathChip(args, t)
  return {
    icon: 'package',
    title: t(state === 'error' ? 'agent.steps.packagingFailed' : 'agent.steps.packagedSkill', {}),
    chip: name || chip,
    chipTitle,
    state,
    detail: state === 'error' ? failure('agent.steps.error', content, t) : describePackedFile(content, t),
  }
}

/** Describes a step in which the agent uses a skill. */
const readUse: Reader = ({ inputs, args, content, t }) => {
  const state = stepState(inputs)
  // Unlike `firstText`, this skips only null and missing values. With an empty `name` and a
  // `slug`, the chip shows the placeholder.
  const name = args.name ?? args.slug ?? args.skill_name
  return {
    icon: 'shield',
    title: t(state === 'running' ? 'agent.steps.runningSkill' : 'agent.steps.ranSkill', {}),
    chip: (typeof name === 'string' && name) || t('agent.steps.unknownSkill', {}),
    state,
    detail: !content
      ? null
      : state === 'error'
        ? failure('agent.steps.failed', content, t)
        : { label: 'SKILL.md', text: content, copyText: content },
  }
}

/**
 * Has to follow the readers, since a constant cannot be read before it is initialized. The helpers
 * below can come later because they are only used when a reader runs.
 */
const READERS: Readonly<Record<string, Reader>> = {
  list_example_skills: readList,
  read_example_skill: readExample,
  init_skill: readCreation,
  validate_skill: readCheck,
  package_skill: readPackage,
  skill: readUse,
}

/**
 * Keeps the complete result, so the user can read and copy what the tool reported.
 */
const failure = (labelKey: string, content: string, t: Translate): SkillDetail => ({
  label: t(labelKey, {}),
  text: content,
  copyText: content,
  isError: true,
})

/** Uses two separate messages, because the singular one may leave out the number. */
const countText = (key: string, count: number, t: Translate): string =>
  t(count === 1 ? key : `${key}Plural`, { count }, count)

/**
 * Skips empty texts: with an empty `skill_name` and the `name` "minutes", the result is "minutes".
 * Returns an empty text if nothing is found, so callers can add their placeholder with `||`.
 */
const firstText = (...values: readonly unknown[]): string => values.map(argumentText).find(Boolean) ?? ''

/**
 * For "/skills/minutes/" the chip is "minutes" and the title keeps the complete path. Without a
 * path, the chip is the placeholder and the title is empty.
 */
const pathChip = (args: Readonly<Record<string, unknown>>, t: Translate) => {
  const path = firstText(args.skill_path, args.path)
  return { chip: lastPathSegment(path) || path || t('agent.steps.noPath', {}), chipTitle: path }
}

/** Returns the text of the skill, without the text that the tool adds around it. */
const skillTextOf = (content: string): string => {
  // The text after this heading is trimmed before the fences are removed, because both patterns
  // match only at the very start and end. Fences within the skill therefore stay.
  const marker = '**SKILL.md Content:**'
  const start = content.indexOf(marker)
  if (start < 0) return content
  return content
    .slice(start + marker.length)
    .trim()
    .replace(/^```\w*\r?\n?/, '')
    .replace(/\r?\n?```$/, '')
    .trim()
}

/**
 * Only lines after the heading that begin with a bullet and a space count. They are trimmed first,
 * so cutting one character removes exactly the bullet: "  - no name" becomes "no name".
 */
const issuesIn = (content: string): readonly string[] => {
  const heading = 'Errors (must fix):'
  const start = content.indexOf(heading)
  if (start < 0) return []
  return content
    .slice(start + heading.length)
    .split('\n')
    .map(line => line.trim())
    .filter(line => /^[-*]\s/.test(line))
    .map(line => line.slice(1).trim())
}

const describePackedFile = (content: string, t: Translate): SkillDetail => {
  // Falls back to the whole result if the tool names no file, so the detail is not empty while
  // there is a text.
  const file = /\*\*Output file:\*\*(.*)/i.exec(content)?.[1]?.trim() || content
  const address = /\*\*Download URL:\*\*\s*(\S+)/i.exec(content)?.[1] ?? ''
  const detail = { label: t('agent.steps.outputFile', {}), copyText: content }
  // The agent can print any address, even one that would run a script.
  const isOfWeb = ['http:', 'https:'].includes(URL.parse(address)?.protocol ?? '')
  // A relative address such as "/minutes.zip" cannot be parsed on its own, so it has no protocol
  // and does not get here.
  if (isOfWeb) return { ...detail, text: file, downloadUrl: address }
  // The address is added as plain text. If the file is already the whole result, the address is
  // part of it and would appear twice.
  return { ...detail, text: address && file !== content ? `${file}\n${address}` : file }
}
