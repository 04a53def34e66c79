/*
 * Has the server summarise one group of to-dos: the category, subcategory and items go out as the
 * caller gave them, and only the text of the answer comes back.
 */
import { wireText } from '#shared/read-fields.ts'
import type { TodoSubgroup } from '#shared/types/agent-home.ts'
import type { HomeContext } from '../home/home-context.ts'

export const subgroupDigestOperations = ({ requests }: HomeContext) => ({
  /** Returns a short text that summarises to-dos of one kind. */
  async getSubgroupDigest({
    category,
    subcategory,
    items,
  }: TodoSubgroup): Promise<Readonly<{ digest: string }>> {
    const answer = await requests.post('/api/velmora-agent/subgroup-digest', { category, subcategory, items })
    return { digest: wireText(answer.digest) }
  },
})
