import { everyField } from './everyField.ts'

/** One server-sent event. */
export type ServiceEvent = [name: string, data: object]

const HEADERS = { 'Content-Type': 'text/event-stream', 'Cache-Control': 'no-cache, no-transform' }
const LOOK_MS = 250

/** A reply that sends the events as they come, and asks for no more once the caller has gone. */
export function eventStream(events: AsyncIterator<ServiceEvent[]>) {
  const body = new ReadableStream<Uint8Array>({
    async pull(stream) {
      const { done, value } = await events.next()
      if (done) return stream.close()
      const frames = value.map(
        ([name, data]) => `event: ${name}\ndata: ${JSON.stringify(data, everyField)}\n\n`,
      )
      // Without news a comment goes out, which keeps the line alive.
      for (const frame of frames.length ? frames : [':\n\n']) stream.enqueue(Buffer.from(frame))
    },
    cancel: () => void events.return?.(),
  })
  return new Response(body, { headers: HEADERS })
}

/** Greets, then looks for news a few times a second, until there can be none any more. */
export async function* watching(greeting: ServiceEvent, news: () => ServiceEvent[] | undefined) {
  for (let events: ServiceEvent[] | undefined = [greeting]; events; events = news()) {
    yield events
    await new Promise((resolve) => setTimeout(resolve, LOOK_MS))
  }
}

/** The same stream, ended after so many events. */
export function cutAfter(response: Response, events: number) {
  let left = events
  const cut = new TransformStream<Uint8Array, Uint8Array>({
    transform(frame, stream) {
      if (left > 0) stream.enqueue(frame)
      if (Buffer.from(frame).includes('data:')) left--
      if (left <= 0) stream.terminate()
    },
  })
  return new Response(response.body?.pipeThrough(cut), response)
}
