import { resolveDefaultTranslateLanguage } from '#renderer/core/formats/translate-languages.ts'
import { SKILL_REQUEST_OPENING, SKILL_TAGS, stripAgentPromptMetadata } from '#shared/agent/prompt-metadata.ts'
import type { SkillRef } from '../../session/types.ts'
import type { SkillSelection } from './composer-state.ts'

/** Adds the instructions of a skill to a prompt. If the user has written nothing, also names the language of the answer. */
export const foldSkillIntoSeed = (
  text: string,
  skill: SkillSelection | null,
  agentLanguage: string,
): string => {
  if (!skill) return text
  const [opening, closing] = SKILL_TAGS
  // A closing tag inside the instructions would end them, and the rest would show as the user's text.
  const body = skill.bodyMd.replaceAll(closing, '<\\/skill>')
  const language = resolveDefaultTranslateLanguage(agentLanguage).name
  // An attached e-mail or event does not tell the user's language.
  const languageRequest = stripAgentPromptMetadata(text) ? '' : `${SKILL_REQUEST_OPENING} ${language}.`
  const request = [languageRequest, text.trim()].filter(Boolean).join('\n\n')
  return `${opening}"${skill.slug}">\n${body}\n${closing}\n\n${request}`
}

/** How the sent message and the request refer to the skill. */
export const toSkillRef = (skill: SkillSelection | null): SkillRef | undefined =>
  skill ? { slug: skill.slug, displayName: skill.displayName } : undefined
