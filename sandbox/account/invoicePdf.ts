import { serviceDay } from '../clock.ts'
import { yuan } from './catalog.ts'
import { amountOf, type Invoice } from './Invoices.ts'

type Line = [size: number, text: string]

const MOST_ORDERS = 20

/** A Chinese font that every PDF reader brings along. */
const CHINESE_FONT =
  '<< /Type /Font /Subtype /Type0 /BaseFont /STSong-Light /Encoding /UniGB-UCS2-H /DescendantFonts [' +
  '<< /Type /Font /Subtype /CIDFontType0 /BaseFont /STSong-Light ' +
  '/CIDSystemInfo << /Registry (Adobe) /Ordering (GB1) /Supplement 2 >> ' +
  '/FontDescriptor << /Type /FontDescriptor /FontName /STSong-Light /Flags 6 /FontBBox [-25 -254 1000 880] ' +
  '/ItalicAngle 0 /Ascent 880 /Descent -120 /CapHeight 880 /StemV 93 >> >>] >>'
const LATIN_FONT = '<< /Type /Font /Subtype /Type1 /BaseFont /Helvetica >>'

/** One A4 page that says what was invoiced, and that it is no real invoice. */
export function invoicePdf(invoice: Invoice) {
  const lines: Line[] = [
    [22, '电子普通发票 Invoice'],
    [10, '本地测试样张，不能用于报销。A local test sample, not valid for tax.'],
    [12, ''],
    [12, `申请编号 No.: ${invoice.requestNo}`],
    [12, `日期 Date: ${serviceDay(invoice.createTime)}`],
    [12, `购买方 Buyer: ${invoice.companyName}`],
    [12, `税号 Tax no.: ${invoice.taxNumber}`],
    [12, ''],
    ...invoice.orders
      .slice(0, MOST_ORDERS)
      .map(({ orderNo, item, fen }): Line => [11, `${orderNo}   ${item.names[0]}   CNY ${yuan(fen)}`]),
    [16, `合计 Total: CNY ${yuan(amountOf(invoice))}`],
  ]
  const content = `BT 60 800 Td\n${lines.map(showLine).join('\n')}\nET`
  return pdfOf([
    '<< /Type /Catalog /Pages 2 0 R >>',
    '<< /Type /Pages /Kids [3 0 R] /Count 1 >>',
    '<< /Type /Page /Parent 2 0 R /MediaBox [0 0 595 842] /Contents 4 0 R /Resources << /Font << /L 5 0 R /C 6 0 R >> >> >>',
    `<< /Length ${content.length} >>\nstream\n${content}\nendstream`,
    LATIN_FONT,
    CHINESE_FONT,
  ])
}

/** Texts go in as hexadecimal, so no name can break out of its place. */
function showLine([size, text]: Line) {
  const runs = [...text.matchAll(/([ -~]+)|[^ -~]+/g)].map(([run, latin]) =>
    latin
      ? `/L ${size} Tf <${Buffer.from(run).toString('hex')}> Tj`
      : `/C ${size} Tf <${Buffer.from(run, 'utf16le').swap16().toString('hex')}> Tj`,
  )
  return `0 ${-2 * size} Td ${runs.join(' ')}`
}

function pdfOf(objects: string[]) {
  let file = '%PDF-1.4\n'
  let places = '0000000000 65535 f \n'
  for (const [index, object] of objects.entries()) {
    places += `${String(file.length).padStart(10, '0')} 00000 n \n`
    file += `${index + 1} 0 obj\n${object}\nendobj\n`
  }
  const count = objects.length + 1
  return `${file}xref\n0 ${count}\n${places}trailer\n<< /Size ${count} /Root 1 0 R >>\nstartxref\n${file.length}\n%%EOF\n`
}
