/*
 * Checks how uploaded pictures get into a tool's input and how the prompt speaks of them. The
 * first part runs from a table over one fixed set of attachments, the second compares the finished
 * hint for a mixed upload.
 */
import { expect, it } from 'vitest'
import { stripInjectedPromptContext } from '../../../../contracts/conversation/injectedPromptContext.ts'
import {
  appendMediaAttachmentPromptHint,
  injectMediaAttachmentsIntoToolInput,
  type ToolDescription,
} from './attachments.ts'

const DATA = 'data:image/png;base64,AA=='
const attachments = [
  { name: 'a.png', path: 'uploads/a.png', data: DATA },
  ' https://x.example/b ',
  {},
  'c.png',
]
/**
 * Four attachments give three references: the data is preferred to the path, the address loses its
 * spaces and the empty record drops out.
 */
const ALL = [DATA, 'https://x.example/b', 'c.png']

// Null as the third value means that the input must come back equal and uninjected. './own.png'
// holds a slash and so counts as a picture of the tool's own; 'own.png' doesn't and is replaced.
it.each<[string, object, object | null, ToolDescription?]>([
  // What the tool was given counts first.
  ['mcp__art__edit_image', { images: ['https://x.example/own'] }, null],
  ['mcp__art__edit_image', { image: { path: './own.png' } }, null],
  ['mcp__art__edit_image', { images: 'https://x.example/own' }, null],
  ['anything', { images: [] }, { images: ALL }],
  ['anything', { images: ['own.png'], n: 1 }, { images: ALL, n: 1 }],
  ['anything', { image_url: '' }, { image_url: DATA }],
  // Then its name and what is said of it.
  ['mcp__art__edit_image', { prompt: 'x' }, { prompt: 'x', images: ALL }],
  ['mcp__art__generate_image', {}, null],
  ['render', {}, { images: ALL }, { description: 'Blend images' }],
  ['render', {}, null, { description: 'Blend images in a file' }],
  ['render', {}, { images: ALL }, { description: 'Image edit in a file' }],
  ['合成', {}, { images: ALL }, { title: '图片融合' }],
  ['mcp__docs__edit_page', {}, null],
])('%s %j gets %j', (toolName, input, expected, toolOptions = {}) => {
  const injection = injectMediaAttachmentsIntoToolInput({ toolName, input, toolOptions, attachments })
  expect(injection.input).toEqual(expected ?? input)
  expect(injection.injected).toBe(expected !== null)
  // A single field holds one text and a list field several; flattening lets both be counted alike.
  const placed = injection.field && [injection.input[injection.field]].flat()
  expect(injection.imageCount).toBe(placed?.length ?? 0)
})

it('tells the model which pictures lie in the workspace and which don’t', () => {
  const uploads = [
    ...[{ path: 'uploads/a.png', data: DATA }, { path: ' uploads/b.png ' }],
    ...[{ name: '封面', data: DATA }, {}, { url: 'https://x.example/d' }],
  ]
  const prompt = appendMediaAttachmentPromptHint(' Draw it ', uploads)
  expect(prompt).toContain('本轮用户上传了 4 张图片。')
  expect(prompt).toContain('其中 2 张已保存到工作区：`uploads/a.png`、`uploads/b.png`（')
  // The empty record isn't counted, yet keeps its place in the numbering, so the nameless fifth
  // entry is called 5.
  expect(prompt).toContain('另有 2 张仅作为参考图传入（封面、参考图 5）')
  expect(stripInjectedPromptContext(prompt)).toBe('Draw it')

  expect(appendMediaAttachmentPromptHint('x', [{ path: 'a.png' }])).not.toContain('另有')
  // Without a usable picture even the spaces around the prompt stay.
  for (const nothing of [[], [{}], null]) expect(appendMediaAttachmentPromptHint(' x ', nothing)).toBe(' x ')
})
