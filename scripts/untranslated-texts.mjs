import { readFileSync, readdirSync } from 'node:fs'
import { join } from 'node:path'
import ts from 'typescript'
import { parse } from 'vue/compiler-sfc'

/** What is the same in every language. */
const NAMES = /KIV Chat|Alice|DID|MFkwEw|<\/?code>/g

/** Functions whose string arguments are shown in a toast, a dialog or a system notification. */
const SHOWING =
  /^(alert|confirm|confirmDestructive|createToast|notify|Notification|present|prompt|show\w*Notification|showOutcome|showToast|tell|toast)$/

/** Spares most files the parser. */
const MAY_SHOW = /alert|confirm|notif|present|prompt|toast|Outcome|tell/i

/** Attributes, properties and options that hold a text for the user. */
const TEXT_FIELDS =
  /^(alt|aria-(description|label|roledescription|valuetext)|body|description|header|hint|label|message|placeholder|subtitle|text|title)$/

// The types of the nodes of a parsed template.
const [ELEMENT, TEXT, INTERPOLATION, ATTRIBUTE, DIRECTIVE] = [1, 2, 5, 6, 7]

/** Returns a line for each text in the Vue and TypeScript files below a folder that is not translated. */
export const findUntranslatedTexts = (folder) =>
  readdirSync(folder, { encoding: 'utf8', recursive: true })
    .filter((path) => /\.(ts|vue)$/.test(path) && !path.endsWith('.test.ts'))
    .flatMap((path) =>
      untranslatedTexts(path, readFileSync(join(folder, path), 'utf8')).map(
        ({ line, text }) => `${path}:${line}: ${text}`,
      ),
    )

/** Returns the texts of one file that users see, but that are not from the message tables. */
export function untranslatedTexts(path, source) {
  if (path.endsWith('.ts')) return textsInScript(source)
  const { template, script, scriptSetup } = parse(source).descriptor
  const scripts = [script, scriptSetup].filter(Boolean)
  return [
    ...(template ? textsInTemplate(template.ast) : []),
    ...scripts.flatMap(({ content, loc }) => textsInScript(content, loc.start.line - 1)),
  ]
}

function textsInTemplate(node) {
  const texts = []
  const add = ({ loc }, text) => {
    if (hasLetters(text)) texts.push({ line: loc.start.line, text: text.trim() })
  }
  const addLiterals = (holder, { loc }) => {
    for (const text of shownLiterals(scriptOf(`(${loc.source})`)))
      if (hasWords(text)) add(holder, text)
  }
  if (node.type === TEXT) add(node, node.content)
  if (node.type === INTERPOLATION) addLiterals(node, node.content)
  for (const part of node.type === ELEMENT ? node.props : []) {
    if (part.type === ATTRIBUTE && TEXT_FIELDS.test(part.name)) add(part, part.value?.content ?? '')
    if (part.type === DIRECTIVE && part.exp && TEXT_FIELDS.test(part.arg?.content ?? ''))
      addLiterals(part, part.exp)
  }
  return [...texts, ...(node.children ?? []).flatMap(textsInTemplate)]
}

function textsInScript(source, linesBefore = 0) {
  if (!MAY_SHOW.test(source)) return []
  const file = scriptOf(source)
  const texts = []
  const visit = (node) => {
    if ((ts.isCallExpression(node) || ts.isNewExpression(node)) && SHOWING.test(nameOf(node))) {
      const { line } = file.getLineAndCharacterOfPosition(node.getStart(file))
      for (const text of (node.arguments ?? []).flatMap(shownLiterals))
        if (hasWords(text)) texts.push({ line: line + 1 + linesBefore, text: text.trim() })
    }
    ts.forEachChild(node, visit)
  }
  visit(file)
  return texts
}

const scriptOf = (source) => ts.createSourceFile('script.ts', source, ts.ScriptTarget.Latest)

const nameOf = ({ expression }) => (expression.name ?? expression).text ?? ''

/** Returns the strings that an expression shows, but not those that it passes to functions. */
function shownLiterals(node) {
  if (ts.isCallExpression(node) || ts.isBinaryExpression(node)) return operandsOf(node)
  if (ts.isStringLiteralLike(node)) return [node.text]
  if (ts.isTemplateExpression(node))
    return [node.head, ...node.templateSpans.map(({ literal }) => literal)].map(({ text }) => text)
  if (ts.isConditionalExpression(node))
    return [node.whenTrue, node.whenFalse].flatMap(shownLiterals)
  if (ts.isPropertyAssignment(node)) {
    const isNested = /Array|Object/.test(ts.SyntaxKind[node.initializer.kind])
    if (!isNested && !TEXT_FIELDS.test(node.name.text ?? '')) return []
    return shownLiterals(node.initializer)
  }
  if (ts.isFunctionLike(node)) return []
  const texts = []
  ts.forEachChild(node, (child) => void texts.push(...shownLiterals(child)))
  return texts
}

/** Compared strings are codes, not texts. */
function operandsOf(node) {
  const joins = [
    ts.SyntaxKind.PlusToken,
    ts.SyntaxKind.BarBarToken,
    ts.SyntaxKind.QuestionQuestionToken,
  ]
  if (ts.isCallExpression(node) || !joins.includes(node.operatorToken.kind)) return []
  return [node.left, node.right].flatMap(shownLiterals)
}

const hasLetters = (text) => /\p{L}{2}/u.test(text.replace(NAMES, ''))

/** Whether a string reads as words, and not as a code such as "danger" or "chat-row". */
const hasWords = (text) => hasLetters(text) && /\p{Lu}|\s|[^\p{ASCII}]/u.test(text.trim())
