/** Prompts. */
export default function PromptsPage() {
  return (
    <div className="page">
      <h1 className="title">Prompts</h1>
    </div>
  );
}
