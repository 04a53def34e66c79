/*
 * Passes a window's reads and changes of the agent's language straight to the user info service,
 * whose results become the answers.
 */
import type { UserInfoService } from '#main/session/profile/user-profile.ts'
import type { HandlersOf } from '../registrar.ts'

export type AgentLanguageServices = Readonly<{
  userInfo: Pick<UserInfoService, 'getAgentLanguage' | 'setAgentLanguage'>
}>

export const agentLanguageHandlers = ({ userInfo }: AgentLanguageServices) =>
  ({
    get: () => userInfo.getAgentLanguage(),
    set: (_window, language) => userInfo.setAgentLanguage(language),
  }) satisfies HandlersOf<'agentLanguage'>
