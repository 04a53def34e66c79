import { once } from 'node:events'
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { json } from 'node:stream/consumers'
import { type ChosenModel, readChosenModel } from '#local-backend/assistant/chosen-model.ts'
import { afterUse } from './after-use.ts'

export const MODEL_KEY = 'sk-hunter2'

export type ChatRequest = Readonly<{ model: string; messages: readonly Readonly<{ content: string }>[] }>
export type ModelConduct = (response: ServerResponse, asked: ChatRequest, request: IncomingMessage) => unknown

/** A language model on loopback that says what a test wants. */
export const startModelEndpoint = async (
  conduct: ModelConduct,
  silenceMs = 60_000,
): Promise<ChosenModel | undefined> => {
  const server = createServer((request, response) => {
    void json(request).then(asked => conduct(response, asked as ChatRequest, request))
  })
  await once(server.listen(0, '127.0.0.1'), 'listening')
  afterUse(() => {
    server.closeAllConnections()
    server.close()
  })
  const model = readChosenModel({
    VEDOVUD_MODEL_URL: `http://127.0.0.1:${(server.address() as AddressInfo).port}/v1/`,
    VEDOVUD_MODEL_NAME: 'small',
    VEDOVUD_MODEL_KEY: MODEL_KEY,
  })
  return model && { ...model, silenceMs }
}

/** One piece of the answer. */
export const sayPiece = (response: ServerResponse, text: string): boolean =>
  response.write(`data: ${JSON.stringify({ choices: [{ delta: { content: text } }] })}\n\n`)
