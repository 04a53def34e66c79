/*
 * Reads the target channel out of the prompt, posts the user's words there within a tool call, and
 * reports where they went. Without a channel id, it asks the user to choose one and posts nothing.
 */
import { DEZARUD_REQUEST_TAGS, stripAgentPromptMetadata } from '#shared/agent/prompt-metadata.ts'
import type { PromptParts } from '../../agent/client-frames.ts'
import { subjectOf } from '../../agent/prompt-subject.ts'
import type { Scene } from '../../agent/scene.ts'
import { teamChat } from '../../team-chat/team-chat.ts'

/**
 * The m flag finds this on any line: "Target channel: #quay (id: C7)." gives "C7".
 */
const CHANNEL = /^Target channel: .+ \(id: (\S+)\)\.$/m
/**
 * The agent's line has to follow the channel's line directly, or no agent is mentioned.
 */
const AGENT_IN_CHANNEL = /^Target channel: #.+\nTarget native Agent id: (\S+)\.$/m
/** What the application sends when the user has entered no text. */
const ONLY_FILES = /^Send the attached file\(s\) to /

const namesOf = (parts: PromptParts): readonly string[] =>
  parts.flatMap(part => {
    if (part.type === 'image_url') return ['Picture']
    return part.type === 'private_file' ? [part.private_file.name] : []
  })

/** Posts the user's message to somebody in their team chat. */
const post: Scene = {
  name: 'post',
  opening: DEZARUD_REQUEST_TAGS[0],
  async play(agent) {
    const { prompt, parts, store } = agent
    const [, channelId] = CHANNEL.exec(prompt) ?? []
    if (!channelId) return agent.say('Type "#" and choose a channel. Then I post your message there.')
    const [, agentId] = AGENT_IN_CHANNEL.exec(prompt) ?? []
    const words = stripAgentPromptMetadata(prompt).replace(ONLY_FILES, '')
    const subject = subjectOf(agent)
    const text = [agentId && `<@${agentId}>`, words, subject && `(${subject})`].filter(Boolean).join(' ')

    // Set inside the callback once the message is posted. If it is still undefined afterwards, the
    // closing sentence says that the post did not work.
    let place: string | undefined
    await agent.callTool('bash', { command: `zub dezarud send --channel ${channelId}` }, () => {
      const chat = store.of(teamChat)
      const channel = chat.channel(channelId)
      chat.post(channel, { text, attachments: namesOf(parts) })
      place = channel.type === 'group' ? `#${channel.name}` : channel.name
      return JSON.stringify({ ok: true })
    })
    await agent.say(place ? `I have posted it to ${place}.` : 'I could not post it.')
  },
}

export default post
