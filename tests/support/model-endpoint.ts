/*
 * Starts a web server that parses the body of each request as JSON and passes it, with the raw
 * response, to the test's conduct function. That function writes the whole answer itself, for
 * example in pieces with sayPiece. The model returned to the caller has this server's address.
 */
import type { IncomingMessage, ServerResponse } from 'node:http'
import { json } from 'node:stream/consumers'
import { type ChosenModel, readChosenModel } from '#local-backend/ai/chosen-model.ts'
import { startWebServer } from './web-server.ts'

export const MODEL_KEY = 'sk-hunter2'

export type ChatRequest = Readonly<{ model: string; messages: readonly Readonly<{ content: string }>[] }>
export type ModelConduct = (response: ServerResponse, asked: ChatRequest, request: IncomingMessage) => unknown

/** Starts a language model on loopback that answers as the test says. */
export const startModelEndpoint = async (
  conduct: ModelConduct,
  silenceMs = 60_000,
): Promise<ChosenModel | undefined> => {
  const { origin } = await startWebServer((request, response) => {
    void json(request).then(asked => conduct(response, asked as ChatRequest, request))
  })
  const model = readChosenModel({
    VEDOVUD_MODEL_URL: `${origin}/v1/`,
    VEDOVUD_MODEL_NAME: 'small',
    VEDOVUD_MODEL_KEY: MODEL_KEY,
  })
  // An undefined model passes through unchanged. Otherwise silenceMs overrides any value of that
  // name in the model.
  return model && { ...model, silenceMs }
}

/** Sends one piece of the answer. */
export const sayPiece = (response: ServerResponse, text: string): boolean =>
  response.write(`data: ${JSON.stringify({ choices: [{ delta: { content: text } }] })}\n\n`)
