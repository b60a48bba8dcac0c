/** Prompt. */
export default function PromptDetailPage() {
  return (
    <div className="page">
      <h1 className="title">Prompt</h1>
    </div>
  );
}
