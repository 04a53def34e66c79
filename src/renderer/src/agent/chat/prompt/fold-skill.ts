import { resolveDefaultTranslateLanguage } from '#renderer/core/formats/translate-languages.ts'
import { SKILL_REQUEST_OPENING, SKILL_TAGS, stripAgentPromptMetadata } from '#shared/agent/prompt-metadata.ts'
import type { SkillRef } from '../../session/types.ts'
import type { SkillSelection } from './composer-state.ts'

/** The prompt with the skill that is to run it. Where the user has written nothing, it names the language to answer in. */
export const foldSkillIntoSeed = (
  text: string,
  skill: SkillSelection | null,
  agentLanguage: string,
): string => {
  if (!skill) return text
  const [opening, closing] = SKILL_TAGS
  // Instructions that hold the closing tag would end there, and the rest would show as the user's words.
  const body = skill.bodyMd.replaceAll(closing, '<\\/skill>')
  const language = resolveDefaultTranslateLanguage(agentLanguage).name
  // What goes along of an e-mail or event says nothing of the user's language.
  const wish = stripAgentPromptMetadata(text) ? '' : `${SKILL_REQUEST_OPENING} ${language}.`
  const request = [wish, text.trim()].filter(Boolean).join('\n\n')
  return `${opening}"${skill.slug}">\n${body}\n${closing}\n\n${request}`
}

/** By which the sent message and the request know the skill. */
export const toSkillRef = (skill: SkillSelection | null): SkillRef | undefined =>
  skill ? { slug: skill.slug, displayName: skill.displayName } : undefined
