type Member = Readonly<{ id: string; marked: boolean }>

export type ThreadMarkPlan = Readonly<{ ids: readonly string[]; marked: boolean }>

/**
 * Plans which messages to change when the user flags or unflags a conversation. It shows a flag when any member has
 * one, so flagging needs only the newest, and unflagging all that have one.
 */
export const planThreadMarkToggle = (
  members: readonly Member[],
  aggregateMarked: boolean,
  representativeId: string | null | undefined,
): ThreadMarkPlan | null => {
  if (!aggregateMarked) return representativeId ? { ids: [representativeId], marked: true } : null
  const ids = members.filter(({ marked }) => marked).map(({ id }) => id)
  return ids.length > 0 ? { ids, marked: false } : null
}
