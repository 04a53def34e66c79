/*
 * Checks how a selection of channel, agent or person becomes the channel to post to, against a
 * local backend with sample teams. One test goes through the cases in turn: direct messages, plain
 * channel posts, and an agent addressed inside a channel. The number of requests is compared
 * midway, to show which cases are settled without the server.
 */
import { expect, test } from 'vitest'
import { json } from '#local-backend/answers.ts'
import type { DezarudSelection } from '#shared/types/dezarud.ts'
import { openTeamChat } from '#tests/support/open-team-chat.ts'

const DIRECT = 'POST /api/digital-employee/servers/{id}/dms'

test("the user's choice is resolved to a channel", async () => {
  const { backend, start } = await openTeamChat()
  const team = start()
  const [agent] = (await team.refreshAgents()).agents
  const [member] = await team.searchMembers('srv_ellison', 'elif')
  if (!agent || !member) throw new Error('The sample has nobody to write to')
  const workspace = { id: 'srv_ellison', slug: 'ellison-partner', name: '' }
  const resolve = (selection: Partial<DezarudSelection>) =>
    team.resolveDestination({ workspace, kind: 'channel', ...selection })

  // The channel name belongs to another choice, so it must be missing from the result.
  const direct = await resolve({ agent, kind: 'dm', channelName: 'Design' })
  expect(direct).toEqual({ workspace, agent, kind: 'dm', channelId: expect.any(String) })
  // Kind 'channel' without a channel id also leads to the direct channel, and to the same one.
  expect(await resolve({ agent })).toEqual(direct)
  // With an empty server id, the workspace's id is used.
  const person = { ...member, serverId: '' }
  const toPerson = await resolve({ person, channelId: 'design', channelName: 'Design' })
  expect(toPerson).toEqual({ workspace, person, kind: 'dm', channelId: expect.any(String) })
  expect(new Set(['design', direct.channelId, toPerson.channelId]).size).toBe(3)

  const asked = backend.requests.all.length
  const post = { channelId: 'design', channelName: 'Design' }
  expect(await resolve(post)).toEqual({ workspace, kind: 'channel', ...post })
  await expect(resolve({})).rejects.toThrow('Dezarud channel post is missing a channel id')
  await expect(resolve({ person: { ...member, actorId: '' } })).rejects.toThrow(
    'missing its workspace or actor id',
  )
  expect(backend.requests.all).toHaveLength(asked)

  // The agent is a member of 'design' but not of 'lunch'.
  expect(await resolve({ agent, ...post })).toEqual({ workspace, agent, kind: 'channel', ...post })
  await expect(resolve({ agent, channelId: 'lunch' })).rejects.toThrow(
    'The selected Dezarud Agent is no longer in this Channel',
  )
  backend.faults.plan(DIRECT, { answer: json({ channel: {} }) })
  await expect(resolve({ agent })).rejects.toThrow('did not include a channel id')
})
