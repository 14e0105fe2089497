/**
 * The web service's list of submissions, as small as it can be: it uses everything that the application offers such a
 * page. Rows stand in `#submissions` and `#direct`, each with its id in `data-id` and its buttons named by `data-does`.
 */
export function managerPage({ showsDirect }: { showsDirect: boolean }): string {
  return `<!doctype html>
<meta charset="utf-8">
<title>Submissions</title>
<style>
  body { margin: 24px; font: 13px/20px sans-serif; color: #ededed; background: #111; }
  table { border-spacing: 0; width: 100%; margin-top: 16px; }
  th { color: #989898; font-weight: 400; }
  th, td { padding: 6px 12px 6px 0; text-align: left; border-bottom: 1px solid #323232; }
  button { font: inherit; color: inherit; background: #363636; border: 0; border-radius: 4px; padding: 4px 12px; margin-right: 4px; }
  nav [aria-pressed=true] { background: #2a66e0; }
</style>
<nav>
  <button data-tab="submissions">Customers</button>
  <button data-tab="direct" ${showsDirect ? '' : 'hidden'}>Added on this computer</button>
</nav>
<table><thead></thead><tbody id="submissions"></tbody><tbody id="direct"></tbody></table>
<script type="module">
  addEventListener('message', ({ data }) => { window.heard = data; });
  const { qkManager } = window;
  const element = (name, content, data = {}) => {
    const made = document.createElement(name);
    made.append(...[content].flat());
    Object.assign(made.dataset, data);
    return made;
  };

  const FIGURES = ['status', 'files', 'finished', 'danger', 'caution', 'failed', 'fixed'];
  const headings = ['When', 'Who', 'What', ...FIGURES, 'outlines', ''];
  document.querySelector('thead').append(element('tr', headings.map((heading) => element('th', heading))));

  function rowOf(id, facts, results, actions) {
    const outlines = results?.outline ? results.outline.state + ' ' + results.outline.finished : '';
    const cells = [...facts, ...FIGURES.map((name) => results?.[name] ?? ''), outlines];
    const buttons = Object.entries(actions).map(([does, action]) => {
      const button = element('button', does, { does });
      button.onclick = async () => { window.answer = await action(); };
      return button;
    });
    return element('tr', [...cells.map((cell) => element('td', String(cell))), element('td', buttons)], { id });
  }

  async function showSubmissions() {
    const rows = await (await fetch('/bridge/manager/submissions')).json();
    const results = (await qkManager?.getIntakeResults(rows)) ?? [];
    submissions.replaceChildren(...rows.map((row, at) =>
      rowOf(row.submit_id, [row.submitted_at, row.client_label || row.order_name, row.order_product_label], results[at], {
        Results: () => qkManager.openIntakeResult(row),
        Folder: () => qkManager.openIntakeFolder(row),
      })));
  }

  async function showDirect() {
    const batches = await qkManager.getDirectIntakeList();
    direct.replaceChildren(...batches.map((batch) =>
      rowOf(batch.direct_id, [batch.created_at, '', ''], batch, {
        Results: () => qkManager.openDirectIntakeResult(batch.direct_id),
        Folder: () => qkManager.openDirectIntakeFolder(batch.direct_id),
        Delete: () => qkManager.deleteDirectIntake(['direct:' + batch.direct_id]),
      })));
  }

  function turnTo(shown) {
    for (const list of [submissions, direct]) list.hidden = list.id !== shown;
    for (const tab of document.querySelectorAll('[data-tab]')) tab.ariaPressed = tab.dataset.tab === shown;
  }
  for (const tab of document.querySelectorAll('[data-tab]')) tab.onclick = () => turnTo(tab.dataset.tab);
  turnTo('submissions');

  addEventListener('dragover', ({ dataTransfer }) => {
    if (dataTransfer.types.includes('Files')) qkManager?.fileDragHint();
  });
  qkManager?.onIntakeSubmit(showSubmissions);
  qkManager?.onIntakeResultChanged(showSubmissions);
  await showSubmissions();
  if (qkManager && ${showsDirect}) {
    qkManager.onDirectIntakeChanged((change) => {
      if (change.new) turnTo('direct');
      return showDirect();
    });
    await showDirect();
    qkManager.announceDirectTab();
  }
</script>`;
}
