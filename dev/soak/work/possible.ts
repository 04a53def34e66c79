// Describes which states something can have. A call that the application has answered must have had its
// effect. One that was cut off by a kill may or may not have, so both states are right.

export type Possible<State> = { readonly [Field in keyof State]: ReadonlySet<State[Field]> }

export type Answer = 'given' | 'cut off'

const fieldsOf = <State extends object>(state: State) =>
  Object.entries(state) as [keyof State, State[keyof State]][]

export const certainly = <State extends object>(state: State): Possible<State> =>
  Object.fromEntries(fieldsOf(state).map(([field, value]) => [field, new Set([value])])) as never

export const afterChange = <State extends object>(
  possible: Possible<State>,
  change: Partial<State>,
  answer: Answer,
): Possible<State> => {
  const changed = fieldsOf(change).map(([field, value]) => {
    const before = answer === 'given' ? [] : possible[field]
    return [field, new Set([...before, value])]
  })
  return { ...possible, ...Object.fromEntries(changed) }
}

/** Lists the fields whose value is not possible. */
export const findWrong = <State extends object>(possible: Possible<State>, state: State): readonly string[] =>
  fieldsOf(state)
    .filter(([field, value]) => !possible[field].has(value))
    .map(([field, value]) => {
      const expected = [...possible[field]].map(each => JSON.stringify(each))
      return `${String(field)} is ${JSON.stringify(value)}, not ${expected.join(' or ')}`
    })
