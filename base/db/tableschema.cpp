#include "base/db/tableschema.h"

#include <numeric>

#include "base/db/dbutils.h"

static int schemaVersion(DbBase& db) {
    SqlQuery rows(db.db());
    rows.run("PRAGMA schema_version");
    return rows.next() ? rows.intValue(0) : 0;
}

TableSchema::TableSchema(const QString& name, const QVector<ColumnSchema>& columns, const QVector<Index>& indexes)
    : m_tableName(name), m_columns(columns), m_indexes(indexes) {
    for (const ColumnSchema& column : columns) m_names << column.name;
    // Leaves out indexes with a condition. SQLite writes these at each change of a row, even if their columns stay the
    // same, so worthWriting() could save nothing.
    for (const Index& index : indexes)
        if (index.rows.isEmpty() && index.when != Index::NoMore)
            for (const QString& column : index.columns.split(", "))
                m_indexedPlaces.insert(placeOf(column.section(' ', 0, 0)));
    m_selectText = "SELECT " + m_names.join(',') + " FROM " + name + ' ';
}

int TableSchema::placeOfSelector(int selector) const {
    if (selector == NoSelector) return -1;
    for (int place = 0; place < m_columns.size(); ++place)
        if (m_columns[place].selector == selector) return place;
    return -1;
}

QString TableSchema::columnOf(int selector) const {
    const int place = placeOfSelector(selector);
    return place < 0 ? QString() : m_names[place];
}

int TableSchema::selectorOf(const QString& column) const {
    const int place = placeOf(column);
    return place < 0 ? NoSelector : m_columns[place].selector;
}

QVariant TableSchema::shown(int selector, const QVariant& value) const {
    const int place = placeOfSelector(selector);
    return place >= 0 && m_columns[place].logging == Logging::Masked ? QVariant("***") : value;
}

// Returns which values have to be written, as positions in `places`. Leaves out values of indexed columns that stay the
// same: even for these, SQLite would write, and encrypt, a page of each index that has the column.
QVector<int> TableSchema::worthWriting(DbBase& db, const QVector<int>& places, const SqlQuery& values,
                                       const QString& keyColumn) const {
    QVector<int> found, indexed;
    QString text = "SELECT ";
    for (int i = 0; i < places.size(); ++i) {
        if (places.lastIndexOf(places[i]) > i) continue;  // if a column is given twice, its last value counts
        (m_indexedPlaces.contains(places[i]) ? indexed : found).append(i);
        if (m_indexedPlaces.contains(places[i])) text += m_names[places[i]] + ',';
    }
    if (indexed.isEmpty()) return found;
    text.chop(1);
    SqlQuery row(db.db());
    row.prepare(text + " FROM " + m_tableName + " WHERE " + keyColumn + "=?");
    row.addValueOf(values, places.size());
    row.blockExec();
    const bool isThere = row.next();
    for (int column = 0; column < indexed.size(); ++column)
        if (!row.hasValueOf(column, values, indexed[column])) found.append(indexed[column]);
    const bool isAlone = isThere && !row.next() && !row.hasFailed();
    if (isAlone && !found.isEmpty()) return found;
    // Writes all values if several rows may have this key, because only the first was compared. Also if no value has
    // changed: only a write shows whether the file can be written.
    found.resize(places.size());
    std::iota(found.begin(), found.end(), 0);
    return found;
}

bool TableSchema::update(DbBase& db, const QVector<int>& places, const SqlQuery& values,
                         const QString& keyColumn) const {
    const auto lock = db.hold();
    const QVector<int> changed = worthWriting(db, places, values, keyColumn);
    QVector<int> written;
    written.reserve(changed.size() + 1);
    for (const int i : changed) written << places[i];
    SqlQuery query(db.db());
    query.prepare(updateText(written, keyColumn));
    for (const int i : changed) query.addValueOf(values, i);
    query.addValueOf(values, places.size());
    return query.blockExec();
}

QString TableSchema::updateText(const QVector<int>& places, const QString& keyColumn) const {
    const auto known = m_updateTexts.hold();
    QString& text = known.value[places + QVector<int>{placeOf(keyColumn)}];
    if (!text.isEmpty()) return text;
    // OR FAIL: if a row would repeat a unique value, SQLite stops there, but doesn't undo the rows before. This saves
    // time: to be able to undo them, SQLite would first copy, and encrypt, every page that the statement changes.
    text = "UPDATE OR FAIL " + m_tableName + " SET ";
    for (const int place : places) text += m_names[place] + "=?,";
    text.chop(1);
    return text += " WHERE " + keyColumn + "=?";
}

bool TableSchema::change(DbBase& db, const QVector<QPair<int, QVariant>>& values, const QString& keyColumn,
                         const QVariant& key) const {
    QVector<int> places;
    for (const auto& value : values) places << placeOfSelector(value.first);
    if (places.contains(-1)) return false;
    SqlQuery bound(db.db());
    for (const auto& value : values) bound.addBindValue(value.second);
    bound.addBindValue(key);
    return update(db, places, bound, keyColumn);
}

bool TableSchema::bringUpToDate(DbBase& db) const {
    if (!addColumns(db)) return false;
    makeIndexes(db);
    return true;
}

// Even if the file can't be written now, the table can be used if it has all its columns. prepare() fails if one is
// missing.
bool TableSchema::addColumns(DbBase& db) const { return writeColumns(db) || SqlQuery(db.db()).prepare(m_selectText); }

bool TableSchema::writeColumns(DbBase& db) const {
    DbTransaction transaction(db);
    if (!transaction.hasBegun()) return false;
    // Reads the columns within the transaction, as another process may be creating the same table.
    SqlQuery query(db.db());
    const QStringList present = DBUtils::columns(query, m_tableName);
    if (present.isEmpty()) create(db);
    for (const ColumnSchema& column : m_columns)
        if (!present.isEmpty() && !present.contains(column.name, Qt::CaseInsensitive))
            db.run("ALTER TABLE " + m_tableName + " ADD COLUMN " + column.name + ' ' + column.definition);
    return transaction.commit();
}

void TableSchema::create(DbBase& db) const {
    QStringList definitions;
    for (const ColumnSchema& column : m_columns) definitions << column.name + ' ' + column.definition;
    if (!db.run("CREATE TABLE " + m_tableName + " (" + definitions.join(", ") + ")")) return;
    for (const Index& index : m_indexes)
        if (index.when != Index::NoMore) makeIndex(db, index);
}

void TableSchema::makeIndexes(DbBase& db) const {
    const auto lock = db.hold();
    const int before = schemaVersion(db);
    for (const Index& index : m_indexes) {
        if (index.when == Index::EveryStart) makeIndex(db, index);
        if (index.when == Index::NoMore) dropOutdated(db, freeName(db, index.name), {});
    }
    if (schemaVersion(db) != before) db.emptyLog();  // new indexes have made the log long
}

void TableSchema::makeIndex(DbBase& db, const Index& index) const {
    const QString name = freeName(db, index.name);
    const QString rows = index.rows.isEmpty() ? QString() : " WHERE " + index.rows;
    const QString place = " ON " + m_tableName + " (" + index.columns + ")" + rows;
    if (!index.unique) {
        if (!rows.isEmpty()) dropOutdated(db, name, rows);
        db.run("CREATE INDEX IF NOT EXISTS " + name + place);
        return;
    }
    // In tables of older versions, values may be repeated that should be unique. Then the unique index can't be
    // created. A plain index replaces it, until the unique one can be created at a later start.
    const QString substitute = name + "_repeated";
    const bool isUnique = db.run("CREATE UNIQUE INDEX IF NOT EXISTS " + name + place);
    db.run(isUnique ? "DROP INDEX IF EXISTS " + substitute : "CREATE INDEX IF NOT EXISTS " + substitute + place);
}

// Drops the index if it lacks the condition `rows`, or always if `rows` is empty. Drops only an index of this table: if
// freeName() can't read the file, it may return the name of another table's index.
void TableSchema::dropOutdated(DbBase& db, const QString& index, const QString& rows) const {
    SqlQuery known(db.db());
    known.run("SELECT 1 FROM sqlite_master WHERE type='index' AND name=? AND tbl_name=? AND (? OR instr(sql,?)=0)",
              index, m_tableName, int(rows.isEmpty()), rows);
    const bool isThere = known.next();
    known.finish();
    if (isThere) db.run("DROP INDEX " + index);
}

// Index names must be unique in the whole file. If another table has an index with this name, this table's name is put
// in front.
QString TableSchema::freeName(DbBase& db, const QString& index) const {
    SqlQuery rows(db.db());
    rows.run("SELECT 1 FROM sqlite_master WHERE type='index' AND name=? AND tbl_name<>?", index, m_tableName);
    return rows.next() ? m_tableName + '_' + index : index;
}
