/** Model providers. */
export default function Vendors() {
  return (
    <div className="page">
      <h1 className="title">Model providers</h1>
    </div>
  );
}
