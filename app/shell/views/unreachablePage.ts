import type { Translation } from '../context.ts';

const SECONDS_BETWEEN_TRIES = 10;

/** Stands where a page of the web service would, and asks for that page again until it comes. */
export function unreachablePage({ t, currentLanguage }: Translation): string {
  return `<!doctype html>
<html lang="${currentLanguage()}">
<meta charset="utf-8">
<meta http-equiv="refresh" content="${SECONDS_BETWEEN_TRIES}">
<title>Moxtrel</title>
<style>
  body {
    display: grid;
    place-content: center;
    min-height: 100vh;
    margin: 0;
    padding: 0 32px;
    box-sizing: border-box;
    background: #212121;
    color: #b9b9b9;
    font: 15px/1.6 "Noto Sans KR", "Noto Sans JP", system-ui, sans-serif;
    text-align: center;
    text-wrap: balance;
    word-break: keep-all;
  }
  h1 { margin: 0 0 8px; color: #ededed; font-size: 20px; }
  p { max-width: 520px; margin: 0 auto 8px; }
</style>
<h1>${t('main.unreachable.title')}</h1>
<p>${t('main.unreachable.comesBack')}</p>
<p>${t('main.unreachable.goesOn')}</p>
<script>addEventListener('online', () => location.reload());</script>`;
}
