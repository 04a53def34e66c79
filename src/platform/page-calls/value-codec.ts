export type ValueCodec = Readonly<{
  /** Returns the value as JSON, and separately the bytes to which the JSON refers. */
  pack(value: unknown): Readonly<{ json: string; parts: readonly Uint8Array[] }>
  /** Restores the value. It reuses the parsed JSON and the parts, each of which has a buffer of its own. */
  unpack(tree: unknown, parts: readonly Uint8Array[]): unknown
}>

type Marked = Readonly<{ $: string; of?: unknown }>

/**
 * Copies values between two processes like a structured clone: bytes stay bytes; undefined, null and empty stay three
 * things; what cannot be copied is refused with its type. What JSON lacks is written as a record with the key "$". The
 * page gets this function as source text, so it uses nothing from outside.
 */
export const createValueCodec = (): ValueCodec => {
  const NUMBER_ARRAYS = {
    Uint8Array,
    Uint8ClampedArray,
    Int8Array,
    Uint16Array,
    Int16Array,
    Uint32Array,
    Int32Array,
    Float32Array,
    Float64Array,
  }
  /** The length from which a text is sent as bytes. Escaping a long text for JSON takes several times as long. */
  const LONG_TEXT = 128 * 1024
  const mark = ($: string, of?: unknown): Marked => ({ $, of })

  const pack: ValueCodec['pack'] = whole => {
    const parts: Uint8Array[] = []
    const around = new Set<object>()

    const toTree = (value: unknown): unknown => {
      if (typeof value === 'string') {
        // Half a character would not survive as bytes.
        return value.length > LONG_TEXT && value.isWellFormed()
          ? mark('string', parts.push(new TextEncoder().encode(value)) - 1)
          : value
      }
      if (typeof value === 'boolean' || value === null) return value
      if (typeof value === 'number') {
        return Number.isFinite(value) && !Object.is(value, -0)
          ? value
          : mark('number', Object.is(value, -0) ? '-0' : String(value))
      }
      if (typeof value === 'undefined') return mark('undefined')
      if (typeof value === 'bigint') return mark('bigint', String(value))
      if (typeof value !== 'object') throw refusal(typeof value)
      if (around.has(value)) throw refusal('record that contains itself')
      around.add(value)
      const tree = Array.isArray(value) ? Array.from(value, toTree) : recordToTree(value)
      around.delete(value)
      return tree
    }

    const recordToTree = (value: object): unknown => {
      const kind = Object.prototype.toString.call(value).slice(8, -1)
      if (kind === 'Object') {
        const entries = Object.entries(value).map(([key, field]) => [key, toTree(field)] as const)
        return Object.hasOwn(value, '$') ? mark('Object', entries) : Object.fromEntries(entries)
      }
      if (kind === 'ArrayBuffer') return mark(kind, parts.push(new Uint8Array(value as ArrayBuffer)) - 1)
      if (Object.hasOwn(NUMBER_ARRAYS, kind)) {
        const { buffer, byteOffset, byteLength } = value as Uint8Array
        return mark(kind, parts.push(new Uint8Array(buffer, byteOffset, byteLength)) - 1)
      }
      if (kind === 'Date') return mark(kind, toTree((value as Date).getTime()))
      if (kind === 'Map' || kind === 'Set') return mark(kind, toTree([...(value as Iterable<unknown>)]))
      if (kind === 'Error') return mark(kind, [(value as Error).name, (value as Error).message])
      throw refusal(kind)
    }

    return { json: JSON.stringify(toTree(whole)), parts }
  }

  const refusal = (kind: string) => new TypeError(`A ${kind} cannot cross between page and main process`)

  const unpack: ValueCodec['unpack'] = (whole, parts) => {
    const toValue = (tree: unknown): unknown => {
      if (typeof tree !== 'object' || tree === null) return tree
      if (Object.hasOwn(tree, '$')) return revive(tree as Marked)
      const fields = tree as Record<string, unknown>
      for (const key of Object.keys(fields)) {
        if (typeof fields[key] === 'object') fields[key] = toValue(fields[key])
      }
      return tree
    }

    const revive = ({ $: kind, of }: Marked): unknown => {
      if (kind === 'undefined') return undefined
      if (kind === 'number') return Number(of)
      if (kind === 'bigint') return BigInt(of as string)
      if (kind === 'Object') return Object.fromEntries(toValue(of) as [string, unknown][])
      if (kind === 'Date') return new Date(toValue(of) as number)
      if (kind === 'Map') return new Map(toValue(of) as [unknown, unknown][])
      if (kind === 'Set') return new Set(toValue(of) as unknown[])
      if (kind === 'Error') {
        const [name, message] = of as [string, string]
        return Object.defineProperty(new Error(message), 'name', { value: name, configurable: true })
      }
      if (kind === 'string') return new TextDecoder('utf-8', { ignoreBOM: true }).decode(parts[of as number])
      const bytes = parts[of as number]?.buffer as ArrayBuffer
      const NumberArray = NUMBER_ARRAYS[kind as keyof typeof NUMBER_ARRAYS]
      return NumberArray && bytes ? new NumberArray(bytes) : bytes
    }

    return toValue(whole)
  }

  return { pack, unpack }
}
