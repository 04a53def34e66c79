/*
 * Compares each sample's `found` with its `wanted`; `asked` stands in both arrays to identify a
 * failure.
 */
import { expect, test } from 'vitest'
import { readAgentFileAddresses } from '#tests/support/agent-file-addresses.ts'

test('the browser parses the addresses as Node does', () => {
  for (const { asked, found, wanted } of readAgentFileAddresses())
    expect([asked, found]).toEqual([asked, wanted])
})
