import type {
  CanvasRun,
  CanvasRunNode,
  CanvasRunSummary,
  CanvasSummary,
} from '../../src/services/canvas/canvasRecords.ts'
import { serviceTime } from '../clock.ts'
import { everyField } from '../everyField.ts'
import type { User } from '../records.ts'
import type { ServiceLanguage } from '../refusals.ts'
import type { Sandbox } from '../Sandbox.ts'
import { pickedOutputs } from './materials.ts'
import type { Canvas, Run, RunNode } from './records.ts'
import { executedNodes, isFinished, statusOf } from './RunEngine.ts'

/** Who asks, and from where. */
export interface Reader {
  sandbox: Sandbox
  user: User
  origin: string
  language: ServiceLanguage
}

export function addressOf({ sandbox: { files }, user, origin }: Reader, fileId = 0, filename = '') {
  const file = files.find(user, fileId)
  return file && files.address(file, origin, filename)
}

/** Such as "translate-ja-Launch film.mp4". */
export function artifactName({ files }: Sandbox, { canvas, user }: Run, node: RunNode, index: number) {
  const format = files.find(user, node.outputs[index]!.fileId)?.format
  const parts = [node.step.key, node.params.destLang, node.outputs.length > 1 && index + 1, canvas.name]
  return `${parts.filter(Boolean).join('-').replaceAll(/[\\/]/g, ' ')}.${format}`
}

const failureText = ({ failure }: RunNode, language: ServiceLanguage) =>
  language === 'en' ? failure?.messageEn : failure?.message

export function describeNode(reader: Reader, run: Run, node: RunNode): CanvasRunNode {
  const { id, step, state, outputs, picks, params } = node
  const shown = pickedOutputs(node)[0] ?? outputs[0]
  const drawn = shown?.kind === 'image'
  const detects = state === 'SUCCESS' && params.originalLang === 'auto'
  return {
    id,
    nodeKey: step.key,
    capability: step.capability,
    state,
    errorMsg: failureText(node, reader.language),
    failureInfo: node.failure,
    taskId: node.task?.id,
    reused: node.reused,
    // Nothing here listens to a video.
    ...(detects && { detectedLang: 'zh', detectedLangProbability: 0.98, detectedLangLowConfidence: false }),
    images: drawn
      ? outputs.map(({ fileId }, index) => ({ index, url: addressOf(reader, fileId) ?? '' }))
      : [],
    ...(drawn && { selectedIndex: picks[0], selectedIndices: picks }),
    mediaKind: shown?.kind,
    mediaUrl: drawn ? undefined : addressOf(reader, shown?.fileId),
    coverUrl: addressOf(reader, shown?.coverFileId),
    regeneratable: state === 'SUCCESS' && step.capability?.endsWith('.generate'),
    artifacts: picks.map((index) => ({
      index,
      name: artifactName(reader.sandbox, run, node, index),
      mediaKind: outputs[index]!.kind,
      coverUrl: addressOf(reader, outputs[index]!.coverFileId),
    })),
  }
}

export function summarizeRun(run: Run, language: ServiceLanguage): CanvasRunSummary {
  const nodes = executedNodes(run)
  const failed = nodes.find(({ failure }) => failure)
  return {
    id: run.id,
    status: statusOf(run),
    createTime: serviceTime(run.createTime),
    totalNodes: nodes.length,
    finishedNodes: nodes.filter(isFinished).length,
    errorSummary: failed && failureText(failed, language),
  }
}

export function describeRun(reader: Reader, run: Run, page: number, size: number): CanvasRun {
  return {
    ...summarizeRun(run, reader.language),
    canvasId: run.canvas.id,
    canvasVersion: run.canvas.version,
    graphJson: JSON.stringify(run.canvas.graph, everyField),
    detailTotalInputs: run.items.length,
    items: run.items.slice((page - 1) * size, page * size).map(({ key, primary, overrides, nodes }) => ({
      itemKey: key,
      assetName: primary?.name,
      destLang: Object.values(overrides)[0]?.destLang,
      primaryAssetId: primary?.id,
      nodes: nodes.map((node) => describeNode(reader, run, node)),
    })),
  }
}

export function summarizeCanvas(reader: Reader, canvas: Canvas, latest?: Run): CanvasSummary {
  const { id, name, fromAgent, updateTime } = canvas
  const outputs = latest?.items[0]?.nodes.flatMap((node) => node.outputs) ?? []
  return {
    id,
    name,
    fromAgent,
    updateTime: serviceTime(updateTime),
    latestRunStatus: latest && statusOf(latest),
    latestRunCoverUrl: addressOf(reader, outputs.findLast(({ coverFileId }) => coverFileId)?.coverFileId),
  }
}
